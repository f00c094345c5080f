import { BvmLog } from '../../base/log/logger';
import { BrowserViewStatus, BrowserViewType } from '../../vocabulary';
import type { ViewIdentifier } from '../../vocabulary/contracts/second-generation';
import type { QELBrowserView } from './browser-view';

export interface BrowserViewNode {
  id: number;
  name: string;
  bv: QELBrowserView;
  status: BrowserViewStatus;
  type: BrowserViewType;
  sourceType?: number;
  createdAt: number;
  zIndex?: number;
}

export interface LayerInfo {
  id: number;
  name: string;
  position: number;
  zIndex: number;
  type: BrowserViewType;
}

export const BrowserViewErrorCode = {
  CREATION_FAILED: 'BVM_CREATION_FAILED',
  DESTRUCTION_FAILED: 'BVM_DESTRUCTION_FAILED',
  NOT_FOUND: 'BVM_NOT_FOUND',
  INVALID_PARAMS: 'BVM_INVALID_PARAMS',
  LAYER_OPERATION_FAILED: 'BVM_LAYER_OPERATION_FAILED',
  MEMORY_LIMIT: 'BVM_MEMORY_LIMIT',
  DUPLICATE_NAME: 'BVM_DUPLICATE_NAME',
} as const;

export class BrowserViewError extends Error {
  override readonly name = 'BrowserViewError';
  constructor(
    message: string,
    readonly code: string,
    readonly context?: unknown,
    readonly recoverable = true,
  ) {
    super(message);
  }
}

/** The registered views of one classroom window. Layers follow registration and these moves, never `zIndex`. */
export class BrowserViewPool {
  private readonly nodes = new Map<number, BrowserViewNode>();
  /** The same nodes, from the bottom up. */
  private layers: BrowserViewNode[] = [];

  add(node: BrowserViewNode): void {
    if (this.getAll().some(({ name }) => name === node.name)) {
      throw new BrowserViewError(
        `BrowserView name '${node.name}' already exists`,
        BrowserViewErrorCode.DUPLICATE_NAME,
      );
    }
    this.nodes.set(node.id, node);
    this.layers.push(node);
    this.logLayers('添加节点', node);
  }

  remove(identifier: ViewIdentifier): boolean {
    const node = this.get(identifier);
    if (!node) return false;
    this.nodes.delete(node.id);
    this.layers = this.othersThan(node);
    this.logLayers('移除节点', node);
    return true;
  }

  get({ name, id }: ViewIdentifier): BrowserViewNode | undefined {
    if (name) return this.getAll().find(node => node.name === name);
    // Pages that read the ids from the keys of a record send them as texts.
    return id ? this.nodes.get(Number(id)) : undefined;
  }

  has(identifier: ViewIdentifier): boolean {
    return this.get(identifier) !== undefined;
  }

  moveToTop(id: number): boolean {
    const node = this.nodes.get(id);
    if (!node) return false;
    this.layers = [...this.othersThan(node), node];
    return this.logLayers('置顶节点', node);
  }

  moveToBottom(id: number): boolean {
    const node = this.nodes.get(id);
    if (!node) return false;
    this.layers = [node, ...this.othersThan(node)];
    return this.logLayers('置底节点', node);
  }

  getTop(): BrowserViewNode | undefined {
    return this.layers.at(-1);
  }

  getBottom(): BrowserViewNode | undefined {
    return this.layers[0];
  }

  /** In the order of registration. */
  getAll(): BrowserViewNode[] {
    return [...this.nodes.values()];
  }

  /** The views that stay above all others, oldest first. */
  getUIViews(): BrowserViewNode[] {
    return this.getAll().filter(({ type }) => type === BrowserViewType.UIBV);
  }

  /** Ids from the bottom up. */
  getLayerOrder(): number[] {
    return this.layers.map(({ id }) => id);
  }

  layerPosition(id: number): number {
    return this.getLayerOrder().indexOf(id);
  }

  getLayerInfo(): LayerInfo[] {
    return this.layers.map(({ id, name, zIndex = 0, type }, position) => ({
      id,
      name,
      position,
      zIndex,
      type,
    }));
  }

  isTop(id: number): boolean {
    return this.getTop()?.id === id;
  }

  isBottom(id: number): boolean {
    return this.getBottom()?.id === id;
  }

  size(): number {
    return this.nodes.size;
  }

  isEmpty(): boolean {
    return this.nodes.size === 0;
  }

  clear(): void {
    BvmLog.info(`BrowserViewPool: 清空所有节点，共清理 ${this.nodes.size} 个节点`);
    this.nodes.clear();
    this.layers = [];
  }

  getBrowserViewNameById(id: number): string | undefined {
    return this.nodes.get(id)?.name;
  }

  hasBrowserViewId(id: number): boolean {
    return this.nodes.has(id);
  }

  getIdNameMap(): Map<number, string> {
    return new Map(this.getAll().map(({ id, name }) => [id, name]));
  }

  /** The views to raise, one after the other, that leave this one at the bottom and the others as they were. */
  getBottomOperationSteps(id: number): number[] {
    return this.nodes.has(id) ? this.getLayerOrder().filter(otherId => otherId !== id) : [];
  }

  getStats() {
    const nodes = this.getAll();
    const creationTimes = nodes.map(({ createdAt }) => createdAt);
    const count = <T extends string>(
      values: Record<string, T>,
      propertyOf: (node: BrowserViewNode) => string,
    ) =>
      Object.fromEntries(
        Object.values(values).map(value => [value, nodes.filter(node => propertyOf(node) === value).length]),
      ) as Record<T, number>;
    return {
      total: nodes.length,
      byType: count(BrowserViewType, ({ type }) => type),
      byStatus: count(BrowserViewStatus, ({ status }) => status),
      memoryUsage: this.getMemoryUsage(),
      oldestCreated: creationTimes.length ? Math.min(...creationTimes) : 0,
      newestCreated: creationTimes.length ? Math.max(...creationTimes) : 0,
    };
  }

  getMemoryUsage() {
    const totalNodes = this.size();
    return {
      totalNodes,
      uiNodes: this.getUIViews().length,
      layerDepth: totalNodes,
      memoryEstimate: totalNodes * 1024,
    };
  }

  private othersThan(node: BrowserViewNode): BrowserViewNode[] {
    return this.layers.filter(other => other !== node);
  }

  private logLayers(step: string, { name, id }: BrowserViewNode): true {
    BvmLog.debug(`BrowserViewPool: ${step} ${name}(${id}), 当前层级: ${this.getLayerOrder()}`);
    return true;
  }
}
