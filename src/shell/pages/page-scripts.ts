import { randomUUID } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import type { EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';
import type { Transferable } from '../types';
import type { ShellPage } from './page';

/** Scripts and style sheets that the client puts into a page. */
export class PageScripts {
  /** Scripts that wait until the page has loaded, in order. */
  private waitingScripts: (() => void)[] = [];
  /** Scripts that have not ended: the functions that reject their results. */
  private readonly pendingRejects = new Set<(error: ShellError) => void>();
  private readonly styleSheetIds = new Map<string, string>();

  constructor(private readonly page: ShellPage) {}

  async run<T = Transferable>(code: string, userGesture: boolean): Promise<T> {
    const { page } = this;
    if (page.hasCrashed && !page.isLoading) throw page.createCrashError();
    if (!page.session || page.isIncomplete || this.waitingScripts.length > 0) {
      await new Promise<void>(resolve => this.waitingScripts.push(resolve));
    }
    const result = await this.evaluate(code, { userGesture, awaitPromise: true, returnByValue: true });
    return result.value;
  }

  /** Called whenever a load has ended, or has come far enough. */
  runWaiting(): void {
    if (this.page.isIncomplete) return;
    for (const run of this.waitingScripts.splice(0)) run();
  }

  /** Runs at once, or as soon as the next document is there. */
  private async evaluate(
    expression: string,
    options: Omit<Protocol.Runtime.EvaluateRequest, 'expression'>,
  ): Promise<Protocol.Runtime.RemoteObject> {
    const { page } = this;
    page.checkAlive();
    if (page.hasCrashed) throw page.createCrashError();
    if (!page.session) throw new ShellError('closed', `page ${page.id} shows nothing`);
    const answer = await this.rejectOnCrash(
      page.session.send('Runtime.evaluate', { expression, ...options }),
    );
    if (!answer.exceptionDetails) return answer.result;
    const { exception, text } = answer.exceptionDetails;
    throw new ShellError('page-error', exception?.description ?? String(exception?.value ?? text));
  }

  /** The engine gives no answer for a script whose page has crashed. */
  private rejectOnCrash<T>(answer: Promise<T>): Promise<T> {
    return new Promise<T>((resolve, reject) => {
      this.pendingRejects.add(reject);
      answer.then(resolve, reject).finally(() => this.pendingRejects.delete(reject));
    });
  }

  rejectPending(error: ShellError): void {
    for (const reject of this.pendingRejects) reject(error);
  }

  async insertCSS(css: string): Promise<string> {
    const expression = `(() => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(${JSON.stringify(css)});
      document.adoptedStyleSheets.push(sheet);
      return sheet;
    })()`;
    const { objectId } = await this.evaluate(expression, {});
    const key = randomUUID();
    this.styleSheetIds.set(key, objectId!);
    return key;
  }

  async removeInsertedCSS(key: string): Promise<void> {
    const objectId = this.styleSheetIds.get(key);
    if (!this.styleSheetIds.delete(key)) return;
    const functionDeclaration = `function () {
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== this);
    }`;
    // After a navigation the sheet has gone with its document.
    await this.page.session
      ?.send('Runtime.callFunctionOn', { objectId, functionDeclaration })
      .catch(() => {});
  }
}

export const WAS_CLICKED_EXPRESSION = 'navigator.userActivation.hasBeenActive';

/** Evaluates the expression in an isolated world, where the page's scripts can't change the result. */
export async function isTrueInPage(session: EngineSession, expression: string): Promise<boolean> {
  const { id: frameId } = session.target;
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', { frameId });
  const { result } = await session.send('Runtime.evaluate', { contextId, expression });
  return result.value === true;
}
