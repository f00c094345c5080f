/** What a view shows at the moment, in the order in which it came. */
import { reactive } from 'vue';
import type { CommonUIType } from '../../room/vocabulary/overlays';

interface Entry {
  type: CommonUIType;
  componentName?: string;
}

export class CommonUIQueue {
  readonly queue: Entry[] = reactive([]);

  get number(): number {
    return this.queue.length;
  }

  add(entry: Entry): void {
    const isKnown = this.indexOf(entry.componentName) >= 0;
    this.log(isKnown ? '[ADD] 添加失败, 已存在' : '[ADD] 添加成功, 当前添加的是: ', JSON.stringify(entry));
    if (!isKnown) this.queue.push(entry);
  }

  removeByName(componentName?: string): void {
    const index = this.indexOf(componentName);
    if (index >= 0) this.queue.splice(index, 1);
    this.log(index >= 0 ? '[REMOVE] 删除成功, 当前删除的是: ' : '[REMOVE] 删除失败, 不存在', componentName);
  }

  removeByType(type: CommonUIType): void {
    this.queue.splice(0, this.number, ...this.queue.filter(entry => entry.type !== type));
  }

  clear(): void {
    this.queue.length = 0;
  }

  indexOf(componentName?: string): number {
    return this.queue.findIndex(entry => entry.componentName === componentName);
  }

  printf(): void {
    this.log('[PRINTF] queue ', JSON.stringify(this.queue));
  }

  private log(...values: unknown[]): void {
    console.log('[CommonUIQueue]', ...values);
  }
}
