/** Remembers the last `limit` keys that were seen. By default these are far more than a class has signals. */
export class RecentKeys {
  private readonly keys = new Set<unknown>();

  constructor(private readonly limit = 50_000) {}

  /** Whether the key is new. */
  add(key: unknown): boolean {
    if (this.keys.has(key)) return false;
    this.keys.add(key);
    if (this.keys.size > this.limit) this.keys.delete(this.keys.values().next().value);
    return true;
  }

  has(key: unknown): boolean {
    return this.keys.has(key);
  }

  delete(key: unknown): void {
    this.keys.delete(key);
  }

  clear(): void {
    this.keys.clear();
  }
}
