interface Stacked {
  readonly id: number;
  readonly name: string;
}

/** The views of one window: by id and name in the order they came, and their layers from the bottom up. */
export class ViewStack<V extends Stacked> {
  private readonly views = new Map<number, V>();
  private layers: number[] = [];

  get size(): number {
    return this.views.size;
  }

  /** On top. */
  add(view: V): void {
    this.views.set(view.id, view);
    this.layers.push(view.id);
  }

  remove(id: number): boolean {
    this.layers = this.layers.filter(one => one !== id);
    return this.views.delete(id);
  }

  clear(): void {
    this.views.clear();
    this.layers = [];
  }

  byId(id: number): V | undefined {
    return this.views.get(id);
  }

  /** The oldest, where names are not unique. */
  byName(name: string): V | undefined {
    return this.all().find(view => view.name === name);
  }

  all(): V[] {
    return [...this.views.values()];
  }

  /** Ids from the bottom up. */
  order(): number[] {
    return [...this.layers];
  }

  /** -1 for an id that is not here. */
  layerOf(id: number): number {
    return this.layers.indexOf(id);
  }

  raise(id: number): boolean {
    return this.move(id, others => [...others, id]);
  }

  lower(id: number): boolean {
    return this.move(id, others => [id, ...others]);
  }

  private move(id: number, arrange: (others: number[]) => number[]): boolean {
    if (!this.views.has(id)) return false;
    this.layers = arrange(this.layers.filter(one => one !== id));
    return true;
  }
}
