/** Lets the browser save what an address of this page's origin answers. */
export function downloadFromAddress(address: string, fileName: string): void {
  const link = document.createElement('a')
  link.href = address
  link.download = fileName
  link.click()
}

export function downloadBlobAsFile(blob: Blob, fileName: string): void {
  const address = URL.createObjectURL(blob)
  downloadFromAddress(address, fileName)
  // The browser reads the address after the click has returned.
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}

export function downloadTextAsFile(
  extension: string,
  text: string,
  mimeType: string,
  baseName = `vorn-${new Date().toLocaleString('sv').replace(' ', 'T').replaceAll(':', '-')}`,
): void {
  downloadBlobAsFile(new Blob([text], { type: mimeType }), `${baseName}.${extension}`)
}

export const readFileAsText = (file: Blob): Promise<string> => file.text()
