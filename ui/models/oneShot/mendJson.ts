import type { JsonTextPlace } from './jsonText.ts'
import { jsonrepair } from 'jsonrepair'
import { tryParseJson } from '#ui/core/json.ts'
import { isTextAt, matchesAt, readJsonText } from './jsonText.ts'

interface Bracket {
  closer: string
  /** Where the last item between the brackets begins. */
  item: number
}

/** Writes one comma between two items, and none behind the last. The package needs minutes to mend thousands of them. */
function createWriter() {
  const brackets: Bracket[] = []
  let [json, previous] = ['', '']
  let [isBetween, isNameBare] = [false, false]

  function write(piece: string) {
    const last = piece.trim().at(-1)
    if (isBetween && !last)
      return
    if (isBetween && piece !== ':') {
      brackets.at(-1)!.item = json.length
      json += ','
    }
    isBetween = false
    if (piece === ':')
      isNameBare = previous !== '"'
    json += piece
    previous = last ?? previous
  }

  return {
    write,
    /** What is written next is another item, unless none stands before it. */
    endItem(sign = '') {
      if (sign === ',' && previous === ':')
        write('null')
      isBetween = !'{[:('.includes(previous)
    },
    open(bracket: string) {
      write(bracket)
      brackets.push({ closer: bracket === '{' ? '}' : ']', item: json.length })
    },
    /** Whether this has closed the first bracket. One that was forgotten before is added; one too many is left out. */
    close(bracket: string): boolean {
      const count = [1, 2].find(count => brackets.at(-count)?.closer === bracket) ?? 0
      isBetween &&= count === 0
      for (const { closer } of brackets.splice(brackets.length - count).reverse())
        write(closer)
      return brackets.length === 0
    },
    placeOfText(): JsonTextPlace {
      if (brackets.at(-1)!.closer === ']')
        return 'item'
      return previous !== ':' ? 'name' : isNameBare ? 'bareField' : 'field'
    },
    /** All that was written, but for a list's last item that is cut off, unless it is the whole answer. */
    finish(isTextCutOff: boolean): string {
      const list = brackets.find(({ closer, item }, depth) => closer === ']' && (isTextCutOff || depth < brackets.length - 1) && (depth > 0 || item > 1))
      return json.slice(0, list?.item)
    },
  }
}

const REMARK = /(?:\/\/|#\s).*|\/\*[\s\S]*?(?:\*\/|$)/y

/** Writes the texts anew, leaves out remarks, and ends where the first bracket is closed. */
function tidy(text: string, start: number): { json: string, end: number, isClosed: boolean } {
  const writer = createWriter()
  let mindsBrackets = true
  let at = start
  while (at < text.length && !text.startsWith('```', at)) {
    const sign = text[at]!
    if (isTextAt(text, at)) {
      writer.endItem()
      const { value, end, isSure } = readJsonText(text, at, { place: writer.placeOfText(), mindsBrackets })
      writer.write(JSON.stringify(value))
      if (end === undefined)
        return { json: writer.finish(true), end: text.length, isClosed: false }
      // A search that has gone through the whole answer is not made again.
      mindsBrackets &&= isSure
      at = end
      continue
    }
    // An address has two slashes, too.
    if (text[at - 1] !== ':' && matchesAt(REMARK, text, at)) {
      at = REMARK.lastIndex
      continue
    }
    at++
    if ('{['.includes(sign)) {
      writer.endItem()
      writer.open(sign)
    }
    else if ('}]'.includes(sign)) {
      if (writer.close(sign))
        return { json: writer.finish(false), end: at, isClosed: true }
    }
    else if (',\n'.includes(sign)) {
      writer.endItem(sign)
    }
    else {
      writer.write(sign)
    }
  }
  return { json: writer.finish(false), end: at, isClosed: false }
}

export interface MendedJson {
  /** Null where the JSON cannot be mended. */
  value: unknown
  end: number
  isClosed: boolean
}

/** What the object or list at `start` is meant to say. */
export function mendJson(text: string, start: number): MendedJson {
  const { json, end, isClosed } = tidy(text, start)
  try {
    return { value: tryParseJson(jsonrepair(json)), end, isClosed }
  }
  catch {
    return { value: null, end, isClosed }
  }
}
