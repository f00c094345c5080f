/** Requests to the classroom page. An older one answers by an event that all overlays receive, not by the callback. */
import type { HybridActionName } from '../../room/vocabulary/hybrid-actions';
import { ON_RETURN_DATA } from '../../room/vocabulary/view-events';
import { host } from './room';

// biome-ignore lint/suspicious/noExplicitAny: each question has an answer of its own
type Heard = (answer: any) => void;

export function classroomRequests() {
  const { invokeEmitOn } = host;
  const waiting = new Map<string, Heard>();
  const stop = invokeEmitOn.on(ON_RETURN_DATA, (answer?: { actionName: string; data: unknown }) => {
    if (answer) waiting.get(answer.actionName)?.(answer.data);
  });
  return {
    ask(action: HybridActionName, question: object, heard: Heard): void {
      waiting.set(action, heard);
      const reply: Heard = answer => waiting.get(action)?.(answer);
      invokeEmitOn.emit(action, { ...question, useSupportEmitOnCbk: true }, reply);
    },
    /** Answers that come later are not heard. */
    stop(): void {
      waiting.clear();
      stop();
    },
  };
}
