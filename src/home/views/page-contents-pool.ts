import type { Page, Unsubscribe } from '../../shell/types';

/** The pages that take part in the home window's event centre, by name. */
export class PageContentsPool {
  private readonly pages = new Map<string, Page>();
  /** Names by page id, in the order in which they were added. */
  private readonly names = new Map<number, string>();
  private readonly unwatchById = new Map<number, Unsubscribe>();

  /** Gives a page its name. A page that had the name before loses it. */
  add(name: string, page: Page): void {
    if (this.pages.has(name)) this.remove(name);
    this.pages.set(name, page);
    this.names.set(page.id, name);
    this.unwatchById.get(page.id)?.();
    const forget = () => {
      for (const [otherName, otherPage] of this.pages) if (otherPage === page) this.remove(otherName);
    };
    this.unwatchById.set(page.id, page.once('destroyed', forget));
  }

  get(nameOrId: string | number): Page | undefined {
    return this.pages.get(typeof nameOrId === 'number' ? (this.getName(nameOrId) ?? '') : nameOrId);
  }

  getAll(): Page[] {
    return [...this.pages.values()];
  }

  getName(id: number): string | undefined {
    return this.names.get(id);
  }

  getAllNames(): string[] {
    return [...this.names.values()];
  }

  /** Returns whether the name was there. */
  remove(nameOrId: string | number): boolean {
    const name = typeof nameOrId === 'number' ? (this.getName(nameOrId) ?? '') : nameOrId;
    const id = typeof nameOrId === 'number' ? nameOrId : this.pages.get(name)?.id;
    if (id !== undefined) {
      this.names.delete(id);
      this.unwatchById.get(id)?.();
      this.unwatchById.delete(id);
    }
    return this.pages.delete(name);
  }

  clear(): void {
    for (const name of [...this.pages.keys()]) this.remove(name);
  }
}
