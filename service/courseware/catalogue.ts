/** The stand-in's courseware: packages that a lesson's signals open in their containers. */
import { ContainerSignalType } from '../../src/vocabulary';

/** A package's signal numbers begin here; the kind of a signal is added to it. */
const FIRST_SIGNAL_NUMBERS = { pages: 31_000, choice: 31_100, drag: 31_200 } as const;

export type CoursewareName = keyof typeof FIRST_SIGNAL_NUMBERS;
export const coursewareNames = Object.keys(FIRST_SIGNAL_NUMBERS) as CoursewareName[];

/**
 * The service's type number of each package. `pages` stays open for the whole lesson; questions come and go, and have
 * numbers from 110 to 129.
 */
export const sourceTypes: Record<CoursewareName, number> = { pages: 81, choice: 114, drag: 115 };
/** The same for the AI classroom, which has another type for a package that stays open. */
export const aiSourceTypes: Record<CoursewareName, number> = { ...sourceTypes, pages: 85 };

/** The type of packages that have only one question for this courseware. */
export const packedQuestionTypeOf = (name: CoursewareName): number => sourceTypes[name] + 20;

/** The number of the signal with which a teacher starts, changes, feeds or ends this package. */
export const signalNumberOf = (name: CoursewareName, kind: keyof typeof ContainerSignalType): number =>
  FIRST_SIGNAL_NUMBERS[name] + ContainerSignalType[kind];

/** The package's own list of the signals that it answers to, `container-signal.json`. */
export const createSignalList = (name: CoursewareName) => ({
  signalNo: Object.values(ContainerSignalType).map(type => ({
    signo: String(FIRST_SIGNAL_NUMBERS[name] + type),
    type: String(type),
  })),
});

/** The game of the practice before class has no signals: the home page drives it. */
export const PRACTICE_GAME = 'practice';
