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
export const inOrder = (letters: string): string => [...letters.replaceAll(',', '')].sort().join('');
export const isRight = (selected: string, answer: string): boolean => inOrder(selected) === inOrder(answer);

/** What is chosen after a press on an option: letters in the order of the options. */
export function choose(
  chosen: readonly string[],
  letter: string,
  options: readonly string[],
  isMultiple: boolean,
) {
  if (chosen.includes(letter)) return chosen.filter(one => one !== letter);
  return isMultiple ? options.filter(one => one === letter || chosen.includes(one)) : [letter];
}

/** Minutes and seconds; after an hour it starts at 0 again. */
export const elapsedTime = (seconds: number): string =>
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
const MARGIN = 6;

const gaps = ({ left, bottom }: Place, card: Size, room: Size) => ({
  top: room.height - bottom - card.height,
  right: room.width - left - card.width,
});

/** A card that touches an edge goes no further there. */
export function moved(place: Place, by: { x: number; y: number }, card: Size, room: Size): Place {
  const { top, right } = gaps(place, card, room);
  const isStopped = {
    x: (place.left <= 0 && by.x < 0) || (right <= 0 && by.x > 0),
    y: (place.bottom <= 0 && by.y > 0) || (top < 0 && by.y < 0),
  };
  return {
    left: place.left + (isStopped.x ? 0 : by.x),
    bottom: place.bottom - (isStopped.y ? 0 : by.y),
  };
}

export function snapped(place: Place, card: Size, room: Size): Place {
  const { top, right } = gaps(place, card, room);
  const left = place.left <= 0 ? 0 : right <= MARGIN ? room.width - card.width - MARGIN : place.left;
  const bottom = top <= MARGIN ? room.height - card.height - MARGIN : Math.max(0, place.bottom);
  return { left, bottom };
}
