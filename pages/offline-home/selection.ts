/** The ticked entries of a list, in the order in which they were ticked. */
import { reactive } from 'vue';

export type Ticks = 'all' | 'some' | 'none';

export class Selection {
  private readonly tickedIds = reactive(new Set<string>());

  /** An entry that has left the list since is no longer seen, so it must not count. */
  getTickedIds(listedIds: readonly string[]): string[] {
    return [...this.tickedIds].filter(id => listedIds.includes(id));
  }

  /** How much of a group is ticked. */
  ticksOf(ids: readonly string[]): Ticks {
    const { length } = this.getTickedIds(ids);
    if (length === 0) return 'none';
    return length === ids.length ? 'all' : 'some';
  }

  /** A group that is ticked as a whole is cleared, any other one ticked as a whole. */
  toggle(ids: readonly string[]): void {
    const areAllTicked = this.ticksOf(ids) === 'all';
    for (const id of ids) {
      if (areAllTicked) this.tickedIds.delete(id);
      else this.tickedIds.add(id);
    }
  }

  reset(): void {
    this.tickedIds.clear();
  }
}
