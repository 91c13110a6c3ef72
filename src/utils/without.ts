/** The map without the key; the same map when it has none. */
export function without<Value>(map: Readonly<Record<string, Value>>, key: string): Readonly<Record<string, Value>> {
  if (!(key in map)) return map;
  const { [key]: _gone, ...others } = map;
  return others;
}
