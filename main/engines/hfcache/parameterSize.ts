/** As models' names tell it, such as "7B" or "135M". The "4b" of "4bit" is none. */
export const parameterSizeOf = (name: string): string | undefined => /\d+(?:\.\d+)?[bm](?![a-z\d])/i.exec(name)?.[0].toUpperCase()
