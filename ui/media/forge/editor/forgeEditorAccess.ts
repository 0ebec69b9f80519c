/** What an editor offers to other components. */
export interface ForgeEditorAccess {
  getHTMLContent: () => string
  undo: () => void
  redo: () => void
  canUndo: () => boolean
  canRedo: () => boolean
  isEmpty: () => boolean
}
