const NAME = String.raw`\p{L}[\p{L}\p{M}\p{N} .,'’()|_-]{0,40}`
const TIME = String.raw`\d{1,2}:\d\d(?::\d\d)?`
/** "Ann Lee   12:05", "Ann Lee (12:05): …", "[00:12:05] Ann Lee: …", but not "ethernet 00:10:DC:27:6C:15". In subtitles, the name stands below the time. */
const SPEAKER = new RegExp(String.raw`^[^\p{L}\d\n]*(?:(?<name>${NAME}?)[ \t]+[([]?(?<time>${TIME})(?:[)\]]?:(?!\d|[\dA-Fa-f]{2}:)|[^\p{L}\d\n]*$)|\[(?<time>${TIME})\] (?<name>${NAME}):|(?<time>${TIME})[.,\d]* --> .*\r?\n(?<name>${NAME}):)`, 'gmu')

/** "59:58" is before "1:00:02". */
const inSeconds = (time: string): number => time.split(':').reduce((sum, part) => 60 * sum + Number(part), 0)

/** Recipes, timetables and logs have such lines, too. In a transcript, few people speak again and again, one after the other, and all of them say something. */
function isTranscript(lines: RegExpExecArray[], text: string): boolean {
  const seconds = lines.map(({ groups }) => inSeconds(groups!.time!))
  const ends = lines.map(line => line.index + line[0].length)
  return lines.length >= 2 * new Set(lines.map(({ groups }) => groups!.name)).size
    && seconds.every((second, index) => index === 0 || second >= seconds[index - 1]!)
    && lines.filter((line, index) => index > 0 && text.slice(ends[index - 1], line.index).trim().length < 3).length <= lines.length / 5
}

/** The line above a passage of a transcript that names who speaks there. The passage goes on with the text below it. */
export function findSpeaker(above: string, passage: string): string | undefined {
  // Most texts have no time, which is found out sooner.
  if (!/\d:\d\d/.test(above))
    return undefined
  const text = above + passage
  const lines = [...text.matchAll(SPEAKER)]
  const isAbove = (line: RegExpExecArray) => line.index + line[0].length <= above.length
  const speaker = lines.findLast(isAbove)
  const next = lines.find(line => !isAbove(line))
  const beginsWithName = next && !/\p{L}/u.test(text.slice(above.length, next.index))
  // In subtitles, the time stands in a line of its own.
  return speaker && !beginsWithName && isTranscript(lines, text) ? speaker[0].trim().split('\n').at(-1) : undefined
}
