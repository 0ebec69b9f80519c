/** Groups without text of the document, or with text that the document also has elsewhere. */
const SKIPPED = new Set(
  'fonttbl colortbl stylesheet info pict fldinst filetbl revtbl footer footerl footerr footerf ftnsep ftnsepc ftncn aftnsep aftnsepc aftncn nonshppict nonesttables shprslt sp xe tc txe rxe template'
    .split(' '),
)
/** Of the groups that the file marks as optional, only these are read. */
const KEPT = new Set(['shpinst', 'footnote', 'annotation'])

/** A part of the document between braces. What a word changes holds up to the end of its group, also in groups within. */
export interface RtfGroup {
  isSkipped: boolean
  isHidden: boolean
  isFontTable: boolean
  isInTable: boolean
  isRaised: boolean
  isStruck: boolean
  /** The group's first word, which tells its kind, comes next. */
  isNew: boolean
  /** Marked with a star before that word. */
  isOptional: boolean
  font?: number
  /** The footnote or comment that the group belongs to: where its text begins, and who wrote the comment. */
  note?: { start: number, author?: string }
  /** Where the instruction of an equation field begins in the text. */
  equationStart?: number
  /** How many characters after a `\u` character replace it for older readers. */
  replacements: number
}

export const OUTERMOST_GROUP: Readonly<RtfGroup> = {
  isSkipped: false,
  isHidden: false,
  isFontTable: false,
  isInTable: false,
  isRaised: false,
  isStruck: false,
  isNew: false,
  isOptional: false,
  replacements: 1,
}

export const beginGroup = (outer: RtfGroup): RtfGroup => ({ ...outer, isNew: true, isOptional: false })

/** The first word of a group tells whether the group is read. */
export function setKind(group: RtfGroup, word: string): void {
  group.isSkipped ||= SKIPPED.has(word) || (group.isOptional && !KEPT.has(word))
  group.isFontTable ||= word === 'fonttbl'
}

/** What a word changes for the text after it. */
const CHANGES: Record<string, (value?: number) => Partial<RtfGroup>> = {
  f: font => ({ font }),
  plain: () => ({ font: undefined, isHidden: false, isRaised: false, isStruck: false }),
  super: value => ({ isRaised: value !== 0 }),
  sub: () => ({ isRaised: false }),
  nosupersub: () => ({ isRaised: false }),
  strike: value => ({ isStruck: value !== 0 }),
  striked: value => ({ isStruck: value !== 0 }),
  v: value => ({ isHidden: value !== 0 }),
  deleted: value => ({ isHidden: value !== 0 }),
  uc: (replacements = 1) => ({ replacements }),
  pard: () => ({ isInTable: false }),
  intbl: () => ({ isInTable: true }),
}

export function changeGroup(group: RtfGroup, word: string, value?: number): void {
  const changes = CHANGES[word]?.(value)
  if (changes)
    Object.assign(group, changes)
}
