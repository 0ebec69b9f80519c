const RESOLVED = '$&(resolved) '

/** OpenDocument has a comment before the words that it is about, where it would seem to belong to the sentence before. Here it stands behind them, as in Word. */
export function placeComments(markup: string): string {
  const nameOf = (tag: string) => /\soffice:name="([^"]+)"/.exec(tag)?.[1]
  const ends = new Set(markup.match(/<office:annotation-end\s[^<>]*>/g)?.map(nameOf))
  const comments = new Map<string | undefined, string>()
  return markup
    .replace(/<office:annotation\s[^<>]*>[\s\S]*?<\/office:annotation>/g, (comment) => {
      const told = /^[^>]*\sloext:resolved="true"/.test(comment) ? comment.replace(/<text:p(?:\s[^<>]*)?(?<!\/)>/, RESOLVED) : comment
      comments.set(nameOf(comment), told)
      return ends.has(nameOf(comment)) ? '' : told
    })
    .replace(/<office:annotation-end\s[^<>]*>/g, end => comments.get(nameOf(end)) ?? end)
}

/** Word names in a file of its own the paragraphs of comments that are done with. */
export function nameResolvedComments(files: Record<string, string>): Record<string, string> {
  const { 'word/comments.xml': comments, 'word/commentsExtended.xml': states } = files
  const done = states?.match(/<w15:commentEx\s[^<>]*>/g)?.filter(tag => /\sw15:done="[1t]/.test(tag)).flatMap(tag => /\sw15:paraId="\w+"/.exec(tag)?.[0].replace('w15', 'w14') ?? [])
  if (!comments || !done?.length)
    return files
  const named = comments.replace(/<w:comment\s[\s\S]*?<\/w:comment>/g, comment =>
    done.some(id => comment.includes(id)) ? comment.replace(/<w:t(?:\s[^<>]*)?>/, RESOLVED) : comment)
  return { ...files, 'word/comments.xml': named }
}
