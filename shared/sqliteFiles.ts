const HEADER = 'SQLite format 3\0'

/** One letter for each byte, so that text within binary data can be searched. */
export const decodeBytes = (bytes: Uint8Array): string => new TextDecoder('latin1').decode(bytes)

export const hasSqliteHeader = (bytes: Uint8Array): boolean => decodeBytes(bytes.subarray(0, HEADER.length)) === HEADER

/** The tables whose definitions stand first in every workspace's database. */
export const hasVornWorkspaceMarkers = (text: string): boolean => /CREATE TABLE [`"]?(?:workspaces|conversationTexts)\b/.test(text)
