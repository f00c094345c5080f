import { serveQuestions } from '../kit/question-page';
import ChoicePage from './ChoicePage.vue';

serveQuestions('choice', ChoicePage, () => null);
