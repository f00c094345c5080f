/** The class page's button that leads to the exam, and tells how long it has been running. */
import '../widgets/widgets.css';

const findButton = () => document.getElementById('examBtn');

export function showExamButton(): void {
  const button = findButton();
  if (button) button.hidden = false;
}

export function labelExamButton(text: string, isShaking = false): void {
  const button = findButton();
  if (!button) return;
  button.textContent = text;
  button.classList.toggle('shake-horizontal', isShaking);
}
