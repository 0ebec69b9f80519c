/** The base64 of a text's UTF-8 bytes. What one process writes so, the other reads. */
export const toBase64 = (text: string): string => new TextEncoder().encode(text).toBase64()
export const fromBase64 = (base64: string): string => new TextDecoder().decode(Uint8Array.fromBase64(base64))
