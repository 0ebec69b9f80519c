/** A code editor that is installed on this machine. */
export interface DetectedEditor {
  id: string
  name: string
  icon: string
}

export interface EditorsRequests {
  'editors:detect': () => DetectedEditor[]
  /** Success only means that the editor has started. */
  'editors:open': (request: { editorId: string, filePath: string }) => { success: boolean }
}
