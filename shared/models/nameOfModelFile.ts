/** Names a model by its file, without the number of its parts. */
export const nameOfModelFile = (path: string): string => path.split(/[/\\]/).at(-1)!.replace(/(?:-\d{5}-of-\d{5})?\.gg(?:uf|ml)$/i, '')
