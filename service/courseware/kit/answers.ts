/**
 * A child's answers on their way to the teacher. Each is kept by the client before it is sent, and is sent until the
 * service has confirmed it: a lost network, a crash or an early end of the question costs no answer. The service counts
 * an answer id once, however often it comes, for the student who is signed in. So what another student of this computer
 * has left unsent waits until he is back.
 */
import { reactive } from 'vue';
import { type Classroom, host } from './container';

const ANSWER_URL = '/liveme/student/interact/answer';
/** An answer that has not been confirmed by then is sent again. Milliseconds. */
const PATIENCE = 8000;
const RETRY_DELAY = 3000;
/** How often the lesson's pages look for answers that still have to be sent. Milliseconds. */
const LOOK_AGAIN = 10_000;
/** How many sheets are kept: questions that are older than these are not asked again in a lesson. */
const KEPT_SHEETS = 30;

export interface Sheet<Value> {
  answerId: string;
  interactId: number;
  /** What the child has chosen so far. */
  value: Value;
  /** "waiting": handed in, and the service can't be reached. */
  progress: 'open' | 'sending' | 'waiting' | 'sent';
}

export class AnswerBook<Value> {
  private sheets: Sheet<Value>[] = [];
  private recalled: Promise<void> | undefined;

  constructor(private readonly name: string) {}

  /** The sheet of this question as the child has left it, or a new one. */
  async open(interactId: number, { uid, lessonId }: Classroom, blank: Value): Promise<Sheet<Value>> {
    this.recalled ??= this.recall(uid);
    await this.recalled;
    const answerId = `${uid}-${lessonId}-${interactId}`;
    const kept = this.sheets.find(sheet => sheet.answerId === answerId);
    if (kept) return kept;
    const sheet = reactive({ answerId, interactId, value: blank, progress: 'open' }) as Sheet<Value>;
    this.sheets = [...this.sheets, sheet].slice(-KEPT_SHEETS);
    return sheet;
  }

  /** Reads the stored sheets, and sends the answers that an earlier page of these questions could no longer send. */
  private async recall(uid: Classroom['uid']): Promise<void> {
    const kept = await readSheets<Value>(this.name);
    this.sheets = kept.map(sheet => reactive(sheet) as Sheet<Value>);
    for (const sheet of this.sheets) if (isUnsent(sheet, uid)) void this.send(sheet);
  }

  async keep(): Promise<void> {
    const data = JSON.parse(JSON.stringify(this.sheets));
    await host().feStorageLocalData({ type: 'write', name: storeName(this.name), data });
  }

  async handIn(sheet: Sheet<Value>): Promise<void> {
    sheet.progress = 'sending';
    await this.keep();
    await this.send(sheet);
  }

  private async send(sheet: Sheet<Value>): Promise<void> {
    while (!(await post(sheet))) {
      sheet.progress = 'waiting';
      await nextChance();
    }
    sheet.progress = 'sent';
    await this.keep();
  }
}

/** Sends answers that hadn't arrived when their question was closed. The lesson's pages do this, as they stay open. */
export async function sendLeftAnswers(names: string[], uid: Classroom['uid']): Promise<never> {
  const confirmed = new Set<string>();
  for (;;) {
    const sheets = (await Promise.all(names.map(name => readSheets(name)))).flat();
    for (const sheet of sheets.filter(one => isUnsent(one, uid))) {
      if (!confirmed.has(sheet.answerId) && (await post(sheet))) confirmed.add(sheet.answerId);
    }
    await nextChance(LOOK_AGAIN);
  }
}

/** Whether this student has handed the sheet in, and it hasn't arrived. */
const isUnsent = ({ answerId, progress }: Sheet<unknown>, uid: Classroom['uid']) =>
  answerId.startsWith(`${uid}-`) && (progress === 'sending' || progress === 'waiting');
const storeName = (name: string) => `answers_${name}`;

async function readSheets<Value>(name: string): Promise<Sheet<Value>[]> {
  const answer = await host().feStorageLocalData({ type: 'read', name: storeName(name) });
  const kept = (answer.data as { data?: unknown } | null | undefined)?.data;
  return Array.isArray(kept) ? kept : [];
}

async function post({ answerId, interactId, value }: Sheet<unknown>): Promise<boolean> {
  const params = { answerId, interactId, value: JSON.stringify(value) };
  const late = new Promise<undefined>(resolve => setTimeout(resolve, PATIENCE));
  const outcome = await Promise.race([
    host()
      .httpRequst({ url: ANSWER_URL, params })
      .catch(() => undefined),
    late,
  ]);
  return outcome?.errNo === 0;
}

/** Resolves after this many milliseconds, or as soon as the network is back. */
function nextChance(after = RETRY_DELAY): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(done, after);
    addEventListener('online', done);
    function done() {
      clearTimeout(timer);
      removeEventListener('online', done);
      resolve();
    }
  });
}
