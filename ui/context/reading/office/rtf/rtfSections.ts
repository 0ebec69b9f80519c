import type { PageHeader } from '../pageHeaders.ts'

/** Finds the page headers that a document in the Rich Text Format shows. The file may also hold headers for first or left pages that are switched off. */
export class RtfSections {
  readonly shown: PageHeader[] = []
  /** By their kinds. Each holds until a section has another of its kind. */
  readonly headers = new Map<string, string>()
  private section = 0
  private hasFirstPage = false
  private hasLeftPages = false

  obey(word: string, value?: number): void {
    if (word === 'sectd')
      this.hasFirstPage = false
    else if (word === 'titlepg')
      this.hasFirstPage = value !== 0
    else if (word === 'facingp')
      this.hasLeftPages = value !== 0
    else if (word === 'sect')
      this.end()
  }

  end(): void {
    for (const [kind, text] of this.headers) {
      if (kind === 'headerf' ? this.hasFirstPage : kind !== 'headerl' || this.hasLeftPages)
        this.shown.push({ text, section: this.section })
    }
    this.section++
  }
}
