const PART = /^(.*-)\d{5}(-of-(\d{5})\.(?:gg(?:uf|ml)|safetensors))$/is

/** Large models come in several files, which an engine finds by the first one's name. */
export function partsOfModel(path: string): string[] {
  const [, start, end, count] = PART.exec(path) ?? []
  return count ? Array.from({ length: Number(count) }, (_, index) => `${start}${String(index + 1).padStart(5, '0')}${end}`) : [path]
}
