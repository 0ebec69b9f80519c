/*
 * Reads a file in a worker and posts reports on it. A whole reading sends progress and then the
 * converted file; a reading in pieces sends each piece and then an empty report. A failure in the
 * reading ends either with an error report, which may follow pieces already sent.
 */
import type { ConvertedAttachmentFile } from '#ui/context/reading/convertFile.ts'
import type { ReadingOptions, ReadingProgress, TextPiece } from '#ui/context/reading/documentReader.ts'
import type { UnreadableReason } from '#ui/context/reading/unreadableFile.ts'

export interface FileReadingRequest {
  file: File
  /**
   * Neither a signal nor a function can be posted to a worker.
   */
  options: Omit<ReadingOptions, 'signal' | 'onProgress'>
  /** The text piece by piece instead of a whole. */
  inPieces?: boolean
}

export type FileReadingReport
  = | { progress: ReadingProgress }
    | { piece: TextPiece }
    | { converted?: ConvertedAttachmentFile }
    | { error: string, reason?: UnreadableReason }

/** Readers in this worker may send messages of their own; ours are marked. */
const report = (fileReadingReport: FileReadingReport) => globalThis.postMessage({ fileReadingReport })

async function read({ file, options, inPieces }: FileReadingRequest): Promise<void> {
  const { UnreadableFile, readBytes } = await import('#ui/context/reading/unreadableFile.ts')
  try {
    if (inPieces) {
      const { readDocument } = await import('#ui/context/reading/readDocument.ts')
      for await (const piece of (await readDocument(await readBytes(file), file.name, options)).pieces)
        report({ piece })
      // Marks the end. A document without pieces sends only this.
      report({})
      return
    }
    const { convertFile } = await import('#ui/context/reading/convertFile.ts')
    const converted = await convertFile(file, { ...options, onProgress: progress => report({ progress }) })
    // The page would take seconds to make bytes of a long text.
    const content = typeof converted.content === 'string' && options.maxChars === undefined ? new Blob([converted.content]) : converted.content
    report({ converted: { ...converted, content } })
  }
  catch (error) {
    // The error is sent as text, and only an `UnreadableFile` adds a reason to it.
    report({ error: String(error), reason: error instanceof UnreadableFile ? error.reason : undefined })
  }
}

globalThis.addEventListener('message', ({ data }: MessageEvent<FileReadingRequest>) => void read(data))
