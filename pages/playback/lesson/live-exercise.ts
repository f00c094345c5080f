/** The rules of a question's card, and where it may lie. */
import { twoDigits } from '../../kit/two-digits';
export interface LiveExerciseData {
  /** The right letters; with commas between them, or without. */
  answer: string;
  /** 0: one letter is right. */
  type: number;
  options: string[];
  courseCredit: number;
  exerciseId?: number | string;
  examId?: number | string | null;
  tid?: string;
}

/** Letters may have been given in any order, and with commas between them. */
export const sortLetters = (letters: string): string => [...letters.replaceAll(',', '')].sort().join('');
export const isRight = (selected: string, answer: string): boolean =>
  sortLetters(selected) === sortLetters(answer);

/** What is chosen after a press on an option: letters in the order of the options. */
export function toggleLetter(
  chosenLetters: readonly string[],
  letter: string,
  options: readonly string[],
  isMultiple: boolean,
) {
  if (chosenLetters.includes(letter)) return chosenLetters.filter(option => option !== letter);
  return isMultiple
    ? options.filter(option => option === letter || chosenLetters.includes(option))
    : [letter];
}

/** Minutes and seconds; after an hour it starts at 0 again. */
export const formatElapsedTime = (seconds: number): string =>
  `${twoDigits((seconds / 60) % 60)}:${twoDigits(seconds % 60)}`;

/** Pixels from the left and the lower edge. */
export interface Place {
  left: number;
  bottom: number;
}
export interface Size {
  width: number;
  height: number;
}
const MARGIN_PX = 6;

const measureGaps = ({ left, bottom }: Place, card: Size, area: Size) => ({
  top: area.height - bottom - card.height,
  right: area.width - left - card.width,
});

/** A card that touches an edge goes no further there. */
export function movePlace(place: Place, movement: { x: number; y: number }, card: Size, area: Size): Place {
  const { top, right } = measureGaps(place, card, area);
  const isStopped = {
    x: (place.left <= 0 && movement.x < 0) || (right <= 0 && movement.x > 0),
    y: (place.bottom <= 0 && movement.y > 0) || (top < 0 && movement.y < 0),
  };
  return {
    left: place.left + (isStopped.x ? 0 : movement.x),
    bottom: place.bottom - (isStopped.y ? 0 : movement.y),
  };
}

/** What lies below `lowestBottom` covers the card. */
export function snapPlace(place: Place, card: Size, area: Size, lowestBottom: number): Place {
  const { top, right } = measureGaps(place, card, area);
  const left = place.left <= 0 ? 0 : right <= MARGIN_PX ? area.width - card.width - MARGIN_PX : place.left;
  const bottom =
    top <= MARGIN_PX ? area.height - card.height - MARGIN_PX : Math.max(lowestBottom, place.bottom);
  return { left, bottom };
}
