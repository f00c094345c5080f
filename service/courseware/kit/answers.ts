/**
 * A child's answers on their way to the teacher. The client stores each answer first, and then sends it until the
 * service has confirmed it: a lost network, a crash or an early end of the question costs no answer. The service counts
 * an answer id only once, for the student who is signed in. So the unsent answers of another student wait until that
 * student signs in on this computer again.
 */
import { reactive } from 'vue';
import { type Classroom, getHost } from './container';

const ANSWER_URL = '/liveme/student/interact/answer';
/** An answer that has not been confirmed by then is sent again. */
const CONFIRMATION_LIMIT_MS = 8000;
const RETRY_DELAY_MS = 3000;
/** How often the lesson's pages look for answers that still have to be sent. */
const CHECK_INTERVAL_MS = 10_000;
/** How many sheets are kept. A lesson asks no older question again. */
const MAX_SHEETS = 30;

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
  private whenLoaded: Promise<void> | undefined;

  constructor(private readonly name: string) {}

  /** The sheet of this question as the child has left it, or a new one. */
  async open(interactId: number, { uid, lessonId }: Classroom, emptyValue: Value): Promise<Sheet<Value>> {
    this.whenLoaded ??= this.loadSheets(uid);
    await this.whenLoaded;
    const answerId = `${uid}-${lessonId}-${interactId}`;
    const storedSheet = this.sheets.find(sheet => sheet.answerId === answerId);
    if (storedSheet) return storedSheet;
    const sheet = reactive({ answerId, interactId, value: emptyValue, progress: 'open' }) as Sheet<Value>;
    this.sheets = [...this.sheets, sheet].slice(-MAX_SHEETS);
    return sheet;
  }

  /** Reads the stored sheets, and sends the answers that an earlier page of these questions could no longer send. */
  private async loadSheets(uid: Classroom['uid']): Promise<void> {
    const storedSheets = await readSheets<Value>(this.name);
    this.sheets = storedSheets.map(sheet => reactive(sheet) as Sheet<Value>);
    for (const sheet of this.sheets) if (isUnsent(sheet, uid)) void this.send(sheet);
  }

  async save(): Promise<void> {
    const data = JSON.parse(JSON.stringify(this.sheets));
    await getHost().feStorageLocalData({ type: 'write', name: toStoreName(this.name), data });
  }

  async handIn(sheet: Sheet<Value>): Promise<void> {
    sheet.progress = 'sending';
    await this.save();
    await this.send(sheet);
  }

  private async send(sheet: Sheet<Value>): Promise<void> {
    while (!(await postAnswer(sheet))) {
      sheet.progress = 'waiting';
      await waitForRetry();
    }
    sheet.progress = 'sent';
    await this.save();
  }
}

/** Sends answers that hadn't arrived when their question was closed. The lesson's pages do this, as they stay open. */
export async function sendUnsentAnswers(names: string[], uid: Classroom['uid']): Promise<never> {
  const confirmedIds = new Set<string>();
  for (;;) {
    const sheets = (await Promise.all(names.map(name => readSheets(name)))).flat();
    for (const sheet of sheets.filter(sheet => isUnsent(sheet, uid))) {
      if (!confirmedIds.has(sheet.answerId) && (await postAnswer(sheet))) confirmedIds.add(sheet.answerId);
    }
    await waitForRetry(CHECK_INTERVAL_MS);
  }
}

/** Whether this student has handed the sheet in, and it hasn't arrived. */
const isUnsent = ({ answerId, progress }: Sheet<unknown>, uid: Classroom['uid']) =>
  answerId.startsWith(`${uid}-`) && (progress === 'sending' || progress === 'waiting');
const toStoreName = (name: string) => `answers_${name}`;

async function readSheets<Value>(name: string): Promise<Sheet<Value>[]> {
  const answer = await getHost().feStorageLocalData({ type: 'read', name: toStoreName(name) });
  const sheets = (answer.data as { data?: unknown } | null | undefined)?.data;
  return Array.isArray(sheets) ? sheets : [];
}

async function postAnswer({ answerId, interactId, value }: Sheet<unknown>): Promise<boolean> {
  const params = { answerId, interactId, value: JSON.stringify(value) };
  const whenTimedOut = new Promise<undefined>(resolve => setTimeout(resolve, CONFIRMATION_LIMIT_MS));
  const outcome = await Promise.race([
    getHost()
      .httpRequst({ url: ANSWER_URL, params })
      .catch(() => undefined),
    whenTimedOut,
  ]);
  return outcome?.errNo === 0;
}

/** Resolves after this many milliseconds, or as soon as the network is back. */
function waitForRetry(delayMs = RETRY_DELAY_MS): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(finish, delayMs);
    addEventListener('online', finish);
    function finish() {
      clearTimeout(timer);
      removeEventListener('online', finish);
      resolve();
    }
  });
}
