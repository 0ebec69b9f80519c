const normalize = (tag: string): string => tag.trim().toLowerCase()

/** Tags as they are stored and compared: trimmed, in lower case, each once. */
export function normalizeTagList(tags: string[]): string[] {
  return [...new Set(tags.map(normalize))].filter(Boolean)
}

export function addNormalizedTag(tags: string[], tag: string): string[] {
  const added = normalize(tag)
  return !added || tags.some(other => normalize(other) === added) ? tags : [...tags, added]
}
