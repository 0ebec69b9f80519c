// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { useTreeDragAndDrop } from './useTreeDragAndDrop.ts'

it('drags a folder as a whole when something in it is selected, too', () => {
  const file = { key: 'file' }
  const folder = { key: 'folder', children: [file] }
  // Both nodes count as selected, so the drag begins with the whole selection; the file then drops
  // out because the folder already contains it.
  const { dragState, handleDragStart } = useTreeDragAndDrop({ getSelectedNodes: () => [folder, file], isNodeSelected: () => true, onDrop() {} })
  handleDragStart(new DragEvent('dragstart'), folder)
  expect(dragState.draggedNodes).toEqual([folder])
})
