/** In bytes. A logo is stored within a record, which should stay small. */
const LARGEST_LOGO = 1_000_000

export type LogoProblem = 'imageOnly' | 'tooLarge'

export function checkLogoFile({ type, size }: Pick<File, 'type' | 'size'>): LogoProblem | undefined {
  if (!type.startsWith('image/'))
    return 'imageOnly'
  return size > LARGEST_LOGO ? 'tooLarge' : undefined
}

export function readAsDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(file)
  })
}
