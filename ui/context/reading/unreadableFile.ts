/** Why a file or page cannot become text or a picture. Messages: "attachments.unreadable.<reason>". */
export type UnreadableReason
  = | 'damaged'
    | 'protected'
    | 'tooLarge'
    | 'unpacksTooLarge'
    | 'unknownFormat'
    | 'oldOffice'
    | 'otherPicture'
    | 'noText'
    | 'noneReadable'
    | 'emptyPage'
    | 'vanished'
    | 'tooSlow'
    | 'cutOff'

/** The reason travels from the worker to the page, which has the words for it. */
export class UnreadableFile extends Error {
  readonly reason: UnreadableReason

  constructor(reason: UnreadableReason, options?: ErrorOptions) {
    super(reason, options)
    this.reason = reason
    this.name = 'UnreadableFile'
  }
}

/** Files that are gone or changed since they were picked fail when they are read. */
export async function readBytes(file: Blob): Promise<Uint8Array<ArrayBuffer>> {
  try {
    return new Uint8Array(await file.arrayBuffer())
  }
  catch (error) {
    throw new UnreadableFile('vanished', { cause: error })
  }
}
