/** What an editor offers to those around it. */
export interface ForgeEditorAccess {
  getHTMLContent: () => string
  undo: () => void
  redo: () => void
  canUndo: () => boolean
  canRedo: () => boolean
  isEmpty: () => boolean
}
