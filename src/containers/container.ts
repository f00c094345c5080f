import { pending } from '../base/tools/pending';
import type { Page } from '../shell/types';
import { ContainerState, ContainerType, Hooks } from '../vocabulary';
import type { HookReport } from '../vocabulary/contracts/second-generation';
import type { ContainerConfig } from './container-config';
import { Question, type StartParams } from './question';

type StateHandler = (container: Container) => void;
type Params = { params?: Record<string, unknown> };

/** One courseware package in a view of a window. Its state is that of the question which it shows. */
export class Container {
  readonly type = ContainerType.WEBVIEW;
  readonly containerName: string;
  readonly sourceType: number;
  /** The latest question, even if it has ended. */
  question: Question;
  /** The latest earlier question that had a page. The page may still be running its DESTROY hook. */
  private lastQuestion: Question | undefined;
  private recovered = pending();
  /** Whether a page of it has needed more than its time for a hook. */
  isSlow = false;
  private readonly stateHandlerMap = new Map<ContainerState, StateHandler[]>();

  constructor(
    readonly id: string,
    readonly config: ContainerConfig,
  ) {
    this.containerName = config.containerName;
    this.sourceType = config.sourceType;
    this.question = new Question(this);
  }

  get state(): ContainerState {
    return this.question.state;
  }

  get active(): boolean {
    return this.state === ContainerState.ACTIVE;
  }

  get viewInstanceID(): number | undefined {
    return this.question.view?.page?.id;
  }

  get startParams(): StartParams {
    return this.question.startParams;
  }

  // --- starting

  /** Begins the next question, and ends the one that was there. */
  ask(): Question {
    if (this.question.view) this.lastQuestion = this.question;
    const free = this.question.giveWay();
    this.question = new Question(this);
    this.question.ask(free);
    return this.question;
  }

  /** Loads the package and hands it its parameters. If a later start replaces this one, both settle alike. */
  async start(record: StartParams): Promise<Hooks> {
    const question = this.ask();
    try {
      return await question.open(record);
    } catch (error) {
      if (question === this.question || !this.question.opened) throw error;
      return this.question.opened;
    }
  }

  /** Starts with the parameters of the last start, overridden by `changes`. */
  restart(changes: StartParams = {}): Promise<Hooks> {
    return this.start({ ...this.startParams, ...changes });
  }

  async loadAsync(options: StartParams = {}): Promise<Hooks> {
    await this.restart(options);
    return Hooks.LOAD;
  }

  // --- hooks; each resolves to its name, or rejects with a `ContainerTaskError` or `QuestionOver`

  bootstrapAsync({ params = {} }: Params = {}): Promise<Hooks> {
    return this.question.inTurn(() => this.question.trigger(Hooks.BOOTSTRAP, params));
  }

  updateAsync({ params = {} }: Params = {}): Promise<Hooks> {
    return this.question.inTurn(() => this.question.change(Hooks.UPDATE, params));
  }

  pauseAsync(): Promise<Hooks> {
    return this.question.inTurn(() => this.question.trigger(Hooks.PAUSE));
  }

  resumeAsync(): Promise<Hooks> {
    return this.question.resume();
  }

  resetAsync(): Promise<Hooks> {
    return this.question.reset();
  }

  destroyAsync(): Promise<Hooks> {
    return this.question.close();
  }

  /** Ends the question without a DESTROY hook, because its window closes or its page has gone. */
  abandon(reason: string): void {
    this.question.end(reason);
  }

  /** Takes a hook report of any page, and ignores it unless it is from this container's own page. */
  hookFinished(sender: Pick<Page, 'id'>, report: HookReport | undefined): void {
    for (const question of [this.lastQuestion, this.question]) question?.view?.hear(sender, report);
  }

  receiveSignal(signals: unknown[]): void {
    this.question.receiveSignal(signals);
  }

  /** Resolves when the page has processed the recovered signals; rejects when the page goes before that. */
  async recover(signals: unknown[]): Promise<void> {
    this.recovered = pending();
    const script = `void signalRecover(${JSON.stringify(signals)})`;
    await this.question.inTurn(async () => this.question.view?.run(script, '信令'));
    await this.recovered.promise;
  }

  recoverFinished(sender: Pick<Page, 'id'>): void {
    if (sender.id === this.viewInstanceID) this.recovered.resolve();
  }

  // --- states

  /** Reports the states of the current question only, not those of an earlier question that is still ending. */
  entered(question: Question): void {
    if (question !== this.question) return;
    if (!question.view) this.recovered.reject(new Error('容器实例不存在'));
    for (const handler of this.getStateHandlers(this.state)) handler(this);
  }

  addStateHandler(state: ContainerState, handler: StateHandler): void {
    this.stateHandlerMap.set(state, [...this.getStateHandlers(state), handler]);
  }

  /** Without a handler, all of them. */
  removeStateHandler(state: ContainerState, handler?: StateHandler): void {
    const left = handler ? this.getStateHandlers(state).filter(one => one !== handler) : [];
    this.stateHandlerMap.set(state, left);
  }

  getStateHandlers(state: ContainerState): StateHandler[] {
    return this.stateHandlerMap.get(state) ?? [];
  }
}
