/** What a teacher's signals bring to the courseware. */

/** A closed shape on squared paper; one square is one unit. */
export interface Figure {
  corners: [x: number, y: number][];
  unit: string;
}

export interface ChoiceQuestion {
  text: string;
  figure?: Figure;
  options: string[];
}

export interface DragQuestion {
  text: string;
  items: Figure[];
  baskets: string[];
}

/** The data of the signal that opens a question. Each opening has an id of its own. */
export type QuestionOpening<Question> = {
  interactId: number;
  question?: Question;
  /** The number of the package that has the question, instead of `question`. */
  tid?: number;
};

/** The data of the signal that shows the solution: the option, or the basket of each item. */
export type Solution = { solution: number | number[] };

export const createRectangle = (width: number, height: number, unit = '厘米'): Figure => ({
  corners: [
    [0, 0],
    [width, 0],
    [width, height],
    [0, height],
  ],
  unit,
});
