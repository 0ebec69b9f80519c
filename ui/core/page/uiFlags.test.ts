/*
 * Raises flags through one `useUiFlags()` call and closes them through another, so it passes only
 * if both share their state.
 */
import { expect, it } from 'vitest'
import { useUiFlags } from './uiFlags.ts'

it('leaves forms open when it closes what navigation replaces', () => {
  const flags = useUiFlags()
  flags.isLogViewerVisible.value = true
  flags.showWorkspaceFormDialog()
  useUiFlags().closeCommandPaletteNavigableSurfaces()
  expect([flags.isLogViewerVisible.value, flags.workspaceFormDialogDetails.value.visibility]).toEqual([false, true])
})
