/*
 * Collects the ids of sources, media and documents that a reply names in several notations:
 * blocks, marker lines, arrays and inline markers. Each notation is searched in its own pass, and
 * the sets shared by the passes drop repeats.
 */
import { isSourceMarkerLine } from './sourceMarkers.ts'

/** What a reply says it was written from, each id once and in the order of the text. */
interface MessageSourceIds {
  /** Also those of media and documents. */
  sourceIds: string[]
  mediaIds: string[]
  documentIds: string[]
}

const BLOCK_NAME = '(?:sources?_used|vorn_attachments_inline)'
/**
 * Brackets inside a block are allowed unless they form another block tag, so [source_used]["a",
 * "b"][/source_used] gives a and b.
 */
const BLOCK = new RegExp(String.raw`\[${BLOCK_NAME}\]([^[]*(?:\[(?!/?${BLOCK_NAME}\])[^[]*)*)\[/${BLOCK_NAME}\]`, 'gi')
/**
 * The list may run over several lines, which the search line by line below cannot follow.
 */
const ARRAY = String.raw`\s*:\s*\[([^\]]*)\]`
const SOURCES = new RegExp(`(?:"sourceIds(?:Used)?"|source[_ ]ids(?:_used)?)${ARRAY}`, 'gi')
const MEDIA = new RegExp(String.raw`(?:vorn_media_ids|"vornMediaIds")${ARRAY}|\[\[vorn_media:([^\]\n]*)\]\]`, 'gi')
const DOCUMENTS = new RegExp(String.raw`(?:vorn_document_ids|"vornDocumentIds")${ARRAY}|\[\[vorn_docs:([^\]\n]*)\]\]`, 'gi')

/**
 * Strips quotes, brackets and list signs around an id, but a hyphen only in front: - "a1", b2-
 * gives a1 and b2-.
 */
const readIds = (list = '') => list.split(/[,\n]/).map(id => id.replace(/^[\s[\]"'`*-]+|[\s[\]"'`*]+$/g, '')).filter(Boolean)
/**
 * A pattern with two alternatives leaves one group undefined, which readIds takes as an empty
 * list.
 */
const findIds = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].flatMap(([, ...lists]) => lists.flatMap(readIds))

export function extractMessageSourceIds(text: string | undefined | null): MessageSourceIds {
  const [sources, media, documents] = [new Set<string>(), new Set<string>(), new Set<string>()]
  const add = (set: Set<string>, ids: string[]) => ids.forEach(id => set.add(id))
  if (text) {
    add(sources, findIds(text, BLOCK))
    for (const line of text.split(/\r?\n/).filter(line => line.includes(':') && isSourceMarkerLine(line)))
      add(/vorn_media_ids:/i.test(line) ? media : /vorn_document_ids:/i.test(line) ? documents : sources, readIds(line.slice(line.indexOf(':') + 1)))
    add(sources, findIds(text, SOURCES))
    add(media, findIds(text, MEDIA))
    add(documents, findIds(text, DOCUMENTS))
    // Comes last, so media and document ids that are not yet among the sources go to the end.
    add(sources, [...media, ...documents])
  }
  return { sourceIds: [...sources], mediaIds: [...media], documentIds: [...documents] }
}
