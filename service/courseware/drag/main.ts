import { serveQuestions } from '../kit/question-page';
import DragPage from './DragPage.vue';

/** The basket in which each thing lies; things that are not in the list lie on the table. */
serveQuestions('drag', DragPage, (): Record<number, number> => ({}));
