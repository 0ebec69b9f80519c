/*
 * Turns the browser's drag events into moves of tree nodes. The start of a drag settles which
 * nodes travel and keeps them in a shared state, dragging over a row marks it as a possible or
 * impossible target, and a drop passes the nodes that really change place to the caller. The
 * marked row and its node are set and cleared together. A drop and the end of a drag lead to the
 * same clean-up, which may therefore run twice for one drag.
 */
import type { TreeNode } from '#ui/core/treeNodes.ts'
import type { DropTest } from './treeDrop.ts'
import { useEventListener } from '@vueuse/core'
import { reactive } from 'vue'
import { canDrop, withoutDescendants } from './treeDrop.ts'

export interface TreeDragOptions<Node extends TreeNode> {
  /** Dragging a selected node moves the whole selection. */
  getSelectedNodes: () => Node[]
  isNodeSelected: (node: Node) => boolean
  /**
   * Asked for each node of the selection until one is refused, which stops the whole drag.
   */
  allowDrag?: (node: Node) => boolean
  allowDrop?: DropTest<Node>
  /** Whether the node is there already. */
  isDropNoop?: DropTest<Node>
  /**
   * Gets only nodes that are not in the target yet. It is awaited, and a rejection is swallowed
   * here, so it has to report its own failures.
   */
  onDrop: (nodes: Node[], target: Node) => unknown
}

/** The listeners of a row. */
export interface TreeDragHandlers<Node extends TreeNode> {
  handleDragStart: (event: DragEvent, node: Node) => void
  handleDragEnd: (event?: DragEvent) => void
  handleDragOver: (event: DragEvent, node: Node) => void
  handleDragLeave: (event: DragEvent, node: Node) => void
  handleDrop: (event: DragEvent, node: Node) => Promise<void>
}

export interface DragState<Node extends TreeNode> {
  isDragging: boolean
  /**
   * Holds no node that lies inside another one of the list, since a folder brings its contents
   * along.
   */
  draggedNodes: Node[]
}

/**
 * A press on one of these, or on something inside them, does not start a drag.
 */
const CONTROLS = 'button, input, textarea, select, a, [role="button"], [data-tree-actions]'
const LEAVE_DELAY = 50
const FLASH_TIME = 600
const IMAGE_OFFSET = 10

/**
 * Shows the label of the first node and, from two nodes on, their number: three dragged rows give
 * one label and a 3.
 */
function makeDragImage(nodes: TreeNode[]): HTMLElement {
  const image = Object.assign(document.createElement('div'), { className: 'tree-multi-drag-ghost' })
  image.append(Object.assign(document.createElement('span'), { className: 'truncate', textContent: nodes[0]?.label ?? '' }))
  if (nodes.length > 1)
    image.append(Object.assign(document.createElement('span'), { className: 'tree-multi-drag-count', textContent: String(nodes.length) }))
  return image
}

/** Moves one or several rows of a tree by dragging them onto another row. */
export function useTreeDragAndDrop<Node extends TreeNode>({
  getSelectedNodes,
  isNodeSelected,
  allowDrag = () => true,
  allowDrop = () => true,
  isDropNoop = () => false,
  onDrop,
}: TreeDragOptions<Node>) {
  const state = reactive({ isDragging: false, draggedNodes: [] }) as DragState<Node>
  let dropTarget: Node | undefined
  let markedRow: HTMLElement | undefined
  /** The event of a drag tells only which row is dragged. */
  let pressed: Element | null = null
  // Listens in the capture phase, so that the press is noted even if a control in the row stops
  // the event from bubbling.
  useEventListener(document, 'pointerdown', event => (pressed = event.target as Element), { capture: true, passive: true })

  // Keys may hold quotes or other characters with a meaning in selectors, hence the escaping. A
  // row that is not drawn gives null, which the callers pass over.
  const rowOf = (node: Node): HTMLElement | null => document.querySelector<HTMLElement>(`[data-node-key="${CSS.escape(String(node.key))}"]`)

  const isDropAllowed = (nodes: Node[], target: Node): boolean => canDrop(nodes, target, { allowDrop, isDropNoop })

  function clearTarget(): void {
    markedRow?.classList.remove('tree-drop-target', 'tree-invalid-drop', 'tree-multi-drop-target')
    markedRow = undefined
    dropTarget = undefined
  }

  function showDragImage(event: DragEvent, nodes: Node[]): void {
    const image = makeDragImage(nodes)
    // The element has to be in the document to serve as a drag image, so it is put outside the
    // visible area.
    Object.assign(image.style, { position: 'fixed', top: '-1000px', left: '-1000px', zIndex: '10000', pointerEvents: 'none' })
    document.body.append(image)
    // Negative offsets put the picture to the right of and below the pointer, 10 pixels away, so
    // that it does not cover the target.
    event.dataTransfer?.setDragImage(image, -IMAGE_OFFSET, -IMAGE_OFFSET)
    // The browser copies the picture only after this event.
    requestAnimationFrame(() => setTimeout(() => image.remove(), 50))
  }

  function handleDragStart(event: DragEvent, node: Node): void {
    const selected = isNodeSelected(node) ? getSelectedNodes() : []
    // A selection of one is not used: then the row under the pointer is dragged.
    const nodes = selected.length > 1 ? selected : [node]
    if (pressed?.closest(CONTROLS) || !nodes.every(allowDrag)) {
      event.preventDefault()
      return
    }
    const draggedNodes = withoutDescendants(nodes)
    Object.assign(state, { isDragging: true, draggedNodes })
    for (const dragged of draggedNodes)
      rowOf(dragged)?.classList.add('tree-node-dragging')
    if (event.dataTransfer) {
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', draggedNodes.map(({ key }) => key).join(','))
    }
    showDragImage(event, draggedNodes)
  }

  function handleDragEnd(_event?: DragEvent): void {
    clearTarget()
    // Needs the list of dragged nodes, so it comes before the state is emptied.
    for (const node of state.draggedNodes)
      rowOf(node)?.classList.remove('tree-node-dragging')
    Object.assign(state, { isDragging: false, draggedNodes: [] })
  }

  function handleDragOver(event: DragEvent, node: Node): void {
    // Without this the browser would not allow a drop here. The event also stops at this row, so
    // that a surrounding target does not take over the mark.
    event.preventDefault()
    event.stopPropagation()
    if (!state.isDragging)
      return
    const isAllowed = isDropAllowed(state.draggedNodes, node)
    if (event.dataTransfer)
      event.dataTransfer.dropEffect = isAllowed ? 'move' : 'none'
    // This event repeats while the pointer rests on a row; the marks are set only when the target
    // changes.
    if (dropTarget?.key === node.key)
      return
    clearTarget()
    dropTarget = node
    markedRow = event.currentTarget as HTMLElement
    markedRow.classList.add(isAllowed ? 'tree-drop-target' : 'tree-invalid-drop')
    if (state.draggedNodes.length > 1)
      markedRow.classList.add('tree-multi-drop-target')
  }

  function handleDragLeave(event: DragEvent, node: Node): void {
    event.preventDefault()
    event.stopPropagation()
    const row = event.currentTarget as HTMLElement
    // Moving on to an element inside the same row is not leaving it.
    if (row.contains(event.relatedTarget as HTMLElement | null) || dropTarget?.key !== node.key)
      return
    setTimeout(() => {
      // During the delay another row may have become the target, and its mark must stay.
      if (markedRow === row && dropTarget?.key === node.key)
        clearTarget()
    }, LEAVE_DELAY)
  }

  async function handleDrop(event: DragEvent, node: Node): Promise<void> {
    event.preventDefault()
    event.stopPropagation()
    const dragged = [...state.draggedNodes]
    // Nothing of this tree is being dragged, as when a file from the desktop is dropped.
    if (!dragged.length)
      return
    // Has to be read before the first await, because the browser clears currentTarget once the
    // event has been dispatched.
    const row = event.currentTarget as HTMLElement
    // A drop is allowed as soon as one node moves, so those already there are sorted out: of a1
    // and c dropped on the parent of a1, only c is passed on.
    const moving = isDropAllowed(dragged, node) ? dragged.filter(one => !isDropNoop(one, node)) : []
    clearTarget()
    try {
      if (moving.length) {
        await onDrop(moving, node)
        row.classList.add('tree-drop-flash')
        setTimeout(() => row.classList.remove('tree-drop-flash'), FLASH_TIME)
      }
    }
    catch {
      // The caller has reported why the nodes could not be moved.
    }
    finally {
      // Also runs after a refused or failed drop. If the browser's dragend has come first, the
      // list is empty and nothing more happens.
      handleDragEnd()
    }
  }

  /** For drop targets that are not rows. */
  const listenersOf = (target: Node) => ({
    dragover: (event: DragEvent) => handleDragOver(event, target),
    dragleave: (event: DragEvent) => handleDragLeave(event, target),
    drop: (event: DragEvent) => handleDrop(event, target),
  })

  return {
    dragState: state as Readonly<DragState<Node>>,
    isDropAllowed,
    listenersOf,
    handleDragStart,
    handleDragEnd,
    handleDragOver,
    handleDragLeave,
    handleDrop,
  }
}
