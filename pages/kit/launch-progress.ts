import { onScopeDispose, ref } from 'vue';

const STEP_MS = 500;
const LARGEST_STEP = 50;

/** Simulated progress: it grows in random steps, and stops just below the end, at `cap`. */
export function useLaunchProgress(cap: number, random = Math.random) {
  const progress = ref(0);
  const timer = setInterval(() => {
    progress.value += random() * LARGEST_STEP;
    if (progress.value <= 95) return;
    progress.value = cap;
    clearInterval(timer);
  }, STEP_MS);
  onScopeDispose(() => clearInterval(timer));
  return progress;
}
