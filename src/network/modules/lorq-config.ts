/** What the service says about local modules for one client. */
export interface LorqConfig {
  open: boolean;
  /** Modules that must be left alone. */
  modules: string[];
}

/** The setting is the JSON text of a record by app id; fails when it has no member for this one. */
export function lorqConfigOf(setting: unknown, appId: string): LorqConfig {
  const { lorq } = JSON.parse(String(setting))[appId];
  return { open: lorq.open === true, modules: lorq.modules ?? [] };
}
