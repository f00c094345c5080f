/** Requests to the classroom page. An older one answers by an event that all overlays receive, not by the callback. */
import type { HybridActionName } from '../../room/vocabulary/hybrid-actions';
import { ON_RETURN_DATA } from '../../room/vocabulary/view-events';
import { host } from './room';

// biome-ignore lint/suspicious/noExplicitAny: each question has an answer of its own
type AnswerListener = (answer: any) => void;

export function createClassroomRequests() {
  const { invokeEmitOn } = host;
  const answerListeners = new Map<string, AnswerListener>();
  const stopListening = invokeEmitOn.on(ON_RETURN_DATA, (answer?: { actionName: string; data: unknown }) => {
    if (answer) answerListeners.get(answer.actionName)?.(answer.data);
  });
  return {
    request(action: HybridActionName, parameters: object, onAnswer: AnswerListener): void {
      answerListeners.set(action, onAnswer);
      const reply: AnswerListener = answer => answerListeners.get(action)?.(answer);
      invokeEmitOn.emit(action, { ...parameters, useSupportEmitOnCbk: true }, reply);
    },
    /** Later answers are ignored. */
    stop(): void {
      answerListeners.clear();
      stopListening();
    },
  };
}
