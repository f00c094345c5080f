/** The paper of a running exam: the student answers it, hands it in or leaves it, or the teacher collects it. */
import { computed, onBeforeUnmount, reactive, ref, watch } from 'vue';
import { Dialogv2 } from '../../kit/page-dialog';
import { beacon } from '../beacon';
import { type ClassApi, classPage, requestData, updateExamProgress } from '../class-page';
import { toggleLetter } from '../lesson/live-exercise';
import { GLOBAL_BUS } from '../page-bus';
import { Toast } from '../widgets/toast';
import {
  createExamEntries,
  type ExamQuestionEntry,
  MULTIPLE_CHOICE,
  questionsOf,
  toServiceAnswers,
} from './exam-entries';
import { forgetAnswers, keepAnswers } from './kept-answers';
import { type ExamPaper, type ExamResult, resultOf } from './paper';

interface Dependencies {
  paper: ExamPaper;
  api: ClassApi;
  /** The selector of the element that the dialogs cover. */
  containerSelector: string;
  onSubmitted(result: ExamResult): void;
  /** The exam goes out of sight. */
  hide(): void;
  /** The dialog that asks whether to leave has been answered. */
  onExitAnswered(): void;
}

const COLLECTED_SHOWN_MS = 6000;

export const reportExamEvent = (name: string) => beacon({ name, lessonId: classPage.lessonId, testtype: 1 });

export function useExamSheet({
  paper,
  api,
  containerSelector,
  onSubmitted,
  hide,
  onExitAnswered,
}: Dependencies) {
  const entries = reactive(createExamEntries(paper.subject, paper.userOperation?.examList));
  const examId = paper.subjectInfomation?.examid;
  const state = ref<'open' | 'refused' | 'collected'>('open');
  const unansweredCount = computed(
    () => questionsOf(entries).filter(({ selectedOption }) => selectedOption.length === 0).length,
  );

  function chooseOption(entry: ExamQuestionEntry, letter: string): void {
    const letters = (entry.question?.questionoptions ?? []).map(({ select }) => select).sort();
    entry.selectedOption = toggleLetter(
      entry.selectedOption,
      letter,
      letters,
      entry.topicType === MULTIPLE_CHOICE,
    );
  }
  function toggleMark(entry: ExamQuestionEntry): void {
    entry.isSign = !entry.isSign;
    reportExamEvent(
      entry.isSign ? 'CLASSROOM_TEST_ANSWER_MARK_BUTTON' : 'CLASSROOM_TEST_ANSWER_CANCEL_MARK_BUTTON',
    );
  }

  const openedAt = performance.now();
  /** Returns the text for the service, and keeps it on this computer until the service has taken it. */
  function saveAnswers(): string {
    const secondsSpent = Math.round((performance.now() - openedAt) / 1000);
    const longTime = (Number(paper.userOperation?.longTime) || 0) + secondsSpent;
    const answersText = JSON.stringify({ longTime, examlist: toServiceAnswers(entries) });
    keepAnswers(paper, answersText);
    return answersText;
  }
  // A class can end, and its page be lost, in the middle of a paper.
  watch(entries, saveAnswers);

  /** Only the last attempt may report a failure: the teacher may collect the paper while an earlier one runs. */
  let latestAttemptNumber = 0;
  async function submit(): Promise<void> {
    latestAttemptNumber += 1;
    const attemptNumber = latestAttemptNumber;
    reportExamEvent('CLASSROOM_TEST_ENTRY_RESULT');
    const { lessonId, courseId } = classPage;
    const answerInfo = saveAnswers();
    const data = { lessonId, courseId, examId, answerInfo, type: 1 };
    try {
      onSubmitted(resultOf(await requestData(api, { url: 'submitTestPaper', type: 'post', data })));
      forgetAnswers(paper, answerInfo);
    } catch (error) {
      console.warn('[exam]', 'not submitted', error);
      if (attemptNumber !== latestAttemptNumber) return;
      if (state.value === 'collected') {
        Toast.hide();
        failureDialog.show();
      } else state.value = 'refused';
    }
  }

  function confirmSubmission(): void {
    submitDialog.hide();
    // The teacher may have collected the paper while the dialog was open.
    if (state.value === 'collected') Toast.hide();
    state.value = 'open';
    void submit();
  }

  function onCollected(): void {
    updateExamProgress({ status: 2 });
    state.value = 'collected';
    submitCollected();
  }
  function submitCollected(): void {
    failureDialog.hide();
    // The class page's element for the film.
    const videoBox = document.querySelector('#videoBox');
    Toast.show({ content: '老师收卷中', container: videoBox, duration: COLLECTED_SHOWN_MS });
    void submit();
  }

  /** Saves the answers for when the student comes back. */
  function leave(): void {
    hide();
    onExitAnswered();
    const synData = saveAnswers();
    const data = { examId, lessonId: classPage.lessonId, synData };
    requestData(api, { url: 'syncClassExam', type: 'post', data }).then(
      () => forgetAnswers(paper, synData),
      error => console.warn('[exam]', 'not kept', error),
    );
    reportExamEvent('CLASSROOM_TEST_ANSWER_EXIT_BUTTON');
  }

  const subContent = '不用担心，作答情况会被保留哦～';
  const exitDialog = new Dialogv2({
    ...{ container: containerSelector, subContent, type: 2 },
    mainContent: () => (unansweredCount.value > 0 ? '确定要直接退出吗？' : '所有题目均已答完，仍要退出吗？'),
    onBtn: [
      { text: '取消', fn: onExitAnswered },
      { text: '确认', fn: leave },
    ],
    closeCallback: onExitAnswered,
  });
  const submitDialog: Dialogv2 = new Dialogv2({
    ...{ container: containerSelector, subContent },
    mainContent: () =>
      unansweredCount.value > 0
        ? `还有${unansweredCount.value}道题未作答，确认提交试卷吗？`
        : '确认要提交整个试卷吗？',
    onBtn: [
      { text: '取消', fn: () => submitDialog.hide() },
      { text: '确定', fn: confirmSubmission },
    ],
  });
  const failureDialog: Dialogv2 = new Dialogv2({
    container: containerSelector,
    mainContent: '网络状态不佳，提交失败',
    onBtn: [
      { text: '退出测试', fn: hide },
      { text: '重新提交', fn: submitCollected },
    ],
    closeCallback: hide,
  });

  GLOBAL_BUS.on('classExamSubmit', onCollected);
  onBeforeUnmount(() => {
    // An attempt that is still under way can't report a failure any more: the dialogs go with the sheet.
    latestAttemptNumber = 0;
    GLOBAL_BUS.off('classExamSubmit', onCollected);
    for (const dialog of [exitDialog, submitDialog, failureDialog]) dialog.hide();
    if (state.value === 'collected') Toast.hide();
  });
  return { entries, state, chooseOption, toggleMark, exitDialog, submitDialog };
}
