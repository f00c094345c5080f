import { serveQuestions } from '../kit/question-page';
import DragPage from './DragPage.vue';

/** An answer is the basket of each item. Items that are missing in it lie on the table, as all do at first. */
serveQuestions('drag', DragPage, (): Record<number, number> => ({}));
