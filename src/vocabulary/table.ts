/** A table in which every value is the member's own name. */
export function enumOf<const Name extends string>(...names: Name[]): { readonly [N in Name]: N } {
  return Object.fromEntries(names.map(name => [name, name])) as { [N in Name]: N };
}

/** The values of a table. */
export type ValueOf<Table> = Table[keyof Table];

/** Makes a table with a value for each name. */
export function tableOf<const Name extends string, Value>(
  names: readonly Name[],
  createValue: (name: Name) => Value,
): Record<Name, Value> {
  return Object.fromEntries(names.map(name => [name, createValue(name)])) as Record<Name, Value>;
}
