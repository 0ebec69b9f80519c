/*
 * Turns an exported file into a ReadConversation. The file's ending decides the way: an archive is
 * unpacked and searched for its JSON and attachments, while other files are taken as JSON whose
 * attachments are cut out before parsing. Both ways meet in readDocument, which checks splits and
 * file names and flattens the nested messages. Failures on either way leave as
 * UnreadableConversation, whose reason tells callers what went wrong.
 */
import type { ConversationExport, ConversationExportSplit } from './conversationExport.ts'
import type { ExportedMessage } from './exportRecords.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { ARCHIVE_VERSION } from './exportRecords.ts'
import { isPlainFileName } from './fileNames.ts'
import { importedMessage } from './importedMessage.ts'
import { separateAttachmentFiles } from './separateAttachmentFiles.ts'
import { unpackArchive } from './unpackArchive.ts'

/** Why a file does not become a conversation. Messages: "project.importConversation.unreadable.<reason>". */
export type UnreadableReason = 'unknown' | 'damaged' | 'newer' | 'chat' | 'tooLarge'

export class UnreadableConversation extends Error {
  readonly reason: UnreadableReason

  constructor(message: string, reason: UnreadableReason, options?: ErrorOptions) {
    super(message, options)
    this.reason = reason
    this.name = 'UnreadableConversation'
  }
}

/**
 * An error that already has a reason passes unchanged. Others, such as a failed schema check or
 * broken base64, count as 'damaged' and stay reachable as the cause.
 */
export function asUnreadable(error: unknown): UnreadableConversation {
  return error instanceof UnreadableConversation
    ? error
    : new UnreadableConversation(error instanceof Error ? error.message : String(error), 'damaged', { cause: error })
}

/** A message with the place of the one before it in the same list. */
export interface ReadMessage extends Omit<ExportedMessage, 'branches'> { parent?: number }

/**
 * Messages stand in one flat list, where `parent` is the index of an earlier message, or undefined
 * at the top.
 */
export interface ReadSplit extends Omit<ConversationExportSplit, 'branches'> { messages: ReadMessage[] }

/** A conversation as it comes from a file, and the files of its attachments by their names. */
export interface ReadConversation extends Omit<ConversationExport, 'splits' | 'attachmentFiles'> {
  splits: ReadSplit[]
  files: Map<string, Blob>
}

/** A loop and not a recursion, and no branches within branches: files from outside may be nested without end. */
function flattenExportedBranches(branches: readonly unknown[]): ReadMessage[] {
  const messages: ReadMessage[] = []
  // A stack, filled in reverse so that the first branch is popped first. For A with children B and
  // C, followed by D, the result is A, B, C, D with parents none, 0, 0, none. Parents thus always
  // come before their children.
  const waiting: { branch: unknown, parent?: number }[] = branches.map(branch => ({ branch })).reverse()
  while (waiting.length > 0) {
    const { branch, parent } = waiting.pop()!
    // Throws on a message that does not fit, which ends the reading of the whole file.
    const { branches: following, ...message } = importedMessage.parse(branch)
    // `push` answers the new length, so the first message gets place 0.
    const place = messages.push({ ...message, parent } as ReadMessage) - 1
    for (const next of following?.toReversed() ?? [])
      waiting.push({ branch: next, parent: place })
  }
  return messages
}

function readDocument({ attachmentFiles, splits, ...conversation }: ConversationExport, files: Map<string, Blob>): ReadConversation {
  // A document without a list of splits but with `branches` at its top gets the reason 'chat'
  // instead of 'unknown'.
  if (!Array.isArray(splits))
    throw new UnreadableConversation('Invalid export data: splits missing', 'branches' in conversation ? 'chat' : 'unknown')
  // Adds files still embedded in the JSON to those already collected; under the same name the
  // embedded one wins.
  for (const { fileId, base64Data } of attachmentFiles ?? [])
    files.set(fileId, new Blob([Uint8Array.fromBase64(base64Data)]))
  // Runs after both sources are merged, so it covers names from archives and from JSON. One name
  // such as "../a" refuses the whole file.
  if (![...files.keys()].every(isPlainFileName))
    throw new UnreadableConversation('Invalid conversation file', 'unknown')
  return { ...conversation, files, splits: splits.map(({ branches, ...split }) => ({ ...split, messages: flattenExportedBranches(branches ?? []) })) }
}

/**
 * An entry that the archive lacks comes as undefined, which decodes to an empty text instead of
 * throwing.
 */
const parse = (bytes: Uint8Array | undefined) => tryParseJson(new TextDecoder().decode(bytes))

async function readArchive(archive: Blob): Promise<ReadConversation> {
  const entries = await unpackArchive(archive)
  // Drops entries outside a folder and the __MACOSX folder that macOS adds to archives.
  // "Chat/attachments/a.png" becomes three parts, and the checks below count on that.
  const paths = Object.keys(entries).map(path => path.split('/')).filter(([folder, ...path]) => path.length > 0 && folder !== '__MACOSX')
  const folder = paths[0]?.[0]
  if (!folder)
    throw new UnreadableConversation('Invalid .vornconv file: no conversation folder found', 'unknown')
  const metadata = parse(entries[`${folder}/metadata.json`]) as { version?: string } | null
  // Compares only the number before the first dot: with 1.0.0 here, "2.0.0" is refused and "1.9.0"
  // is read. A missing version gives NaN, which is never greater, so it passes.
  if (Number.parseInt(metadata?.version ?? '') > Number.parseInt(ARCHIVE_VERSION))
    throw new UnreadableConversation('The conversation was exported by a newer version', 'newer')
  const own = paths.filter(path => path[0] === folder)
  // The document may have any name, so the first other JSON file directly in the folder is taken.
  const name = own.find(path => path.length === 2 && path[1]!.endsWith('.json') && path[1] !== 'metadata.json')
  const document = name && parse(entries[name.join('/')]) as ConversationExport | null
  if (!document)
    throw new UnreadableConversation('Invalid .vornconv file: no conversation JSON found', 'unknown')
  // The last condition leaves out the entry of the folder itself: "Chat/attachments/" ends in an
  // empty part, which readDocument would refuse as a name.
  const files = own.filter(path => path.length === 3 && path[1] === 'attachments' && path[2])
  return readDocument(document, new Map(files.map(path => [path[2]!, new Blob([entries[path.join('/')]!])])))
}

/** What the browser takes as one text, and as one piece of memory. */
const MAX_TEXT = 2 ** 29 - 24
const MAX_BYTES = 2 ** 31 - 1

function assertReadable({ size }: Blob, limit: number): void {
  if (size > limit)
    throw new UnreadableConversation('The conversation file is too large', 'tooLarge')
}

/** Reads an exported conversation, archive or JSON. Its work grows with the file, so the page leaves it to a worker. */
export async function readConversationFile(file: File): Promise<ReadConversation> {
  try {
    if (/\.vornconv$/i.test(file.name)) {
      assertReadable(file, MAX_BYTES)
      // Without `await`, a rejection would get past the catch below and reach the caller without a
      // reason.
      return await readArchive(file)
    }
    const { json, files } = await separateAttachmentFiles(file)
    // Measured after the attachments are out, so a file far above the limit can still be read if
    // the rest is small enough. Counting bytes suffices, as UTF-8 text never has more letters than
    // bytes.
    assertReadable(json, MAX_TEXT)
    const document = tryParseJson(await json.text()) as ConversationExport | null
    if (!document)
      throw new UnreadableConversation('Invalid conversation file', 'unknown')
    return readDocument(document, files)
  }
  catch (error) {
    throw asUnreadable(error)
  }
}
