/** The name itself while it is free, else with the smallest number that makes it so. */
export function makeUniqueName(name: string, taken: Iterable<string>, separator = ' '): string {
  const names = new Set(taken)
  let unique = name
  for (let number = 2; names.has(unique); number++)
    unique = `${name}${separator}${number}`
  return unique
}
