import type { DropTest, DropType } from './treeDrop.ts'
import type { TreeNode } from './treeNodes.ts'
import { useEventListener } from '@vueuse/core'
import { reactive } from 'vue'
import { canDrop, dropTypeAt, withoutDescendants } from './treeDrop.ts'

interface TreeDragOptions<Node extends TreeNode> {
  getSelectedNodes: () => Node[]
  isNodeSelected: (node: Node) => boolean
  /** A selected node takes the whole selection along. */
  allowMultiDrag?: boolean
  resolveDropType?: (event: DragEvent, node: Node) => DropType | undefined | void
  allowDrag?: (node: Node) => boolean
  allowDrop?: DropTest<Node>
  /** The node is there already. */
  isDropNoop?: DropTest<Node>
  onDrop?: (node: Node, target: Node, type: DropType) => unknown
  onMultiDrop?: (nodes: Node[], target: Node, type: DropType) => unknown
  createDragImage?: (drag: { nodes: Node[], sourceElement: HTMLElement, event: DragEvent }) => HTMLElement | undefined | void
  dragClass?: string
  dropClass?: string
  invalidDropClass?: string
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
  draggedNodes: Node[]
  draggedNode?: Node
  dropTarget?: Node
  dropType?: DropType
  draggedElement?: HTMLElement
  draggedKeys: Set<Node['key']>
  dragInitiatorKey?: Node['key']
}

const CONTROLS = 'button, input, textarea, select, a, [role="button"], [data-tree-actions]'
const LEAVE_DELAY = 50
const FLASH_TIME = 600
const IMAGE_OFFSET = 10

function idle<Node extends TreeNode>(): DragState<Node> {
  return {
    isDragging: false,
    draggedNodes: [],
    draggedNode: undefined,
    dropTarget: undefined,
    dropType: undefined,
    draggedElement: undefined,
    draggedKeys: new Set(),
    dragInitiatorKey: undefined,
  }
}

function defaultDragImage(nodes: TreeNode[]): HTMLElement {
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
  allowMultiDrag = true,
  resolveDropType,
  allowDrag = () => true,
  allowDrop = () => true,
  isDropNoop = () => false,
  onDrop,
  onMultiDrop,
  createDragImage,
  dragClass = 'tree-node-dragging',
  dropClass = 'tree-drop-target',
  invalidDropClass = 'tree-invalid-drop',
}: TreeDragOptions<Node>) {
  const state = reactive(idle<Node>()) as DragState<Node>
  let markedRow: HTMLElement | undefined
  /** The event of a drag tells only which row is dragged. */
  let pressed: Element | null = null
  useEventListener(document, 'pointerdown', event => (pressed = event.target as Element), { capture: true, passive: true })

  const rowOf = (node: Node): HTMLElement | null => document.querySelector<HTMLElement>(`[data-node-key="${CSS.escape(String(node.key))}"]`)

  function isDropAllowed(nodes: Node[], target: Node, type: DropType): boolean {
    return canDrop(nodes, target, type, { allowDrop, isDropNoop })
  }

  function dropTypeOf(event: DragEvent, node: Node): DropType {
    const row = (event.currentTarget as HTMLElement).getBoundingClientRect()
    return resolveDropType?.(event, node) ?? dropTypeAt(event.clientY - row.top, row.height)
  }

  function clearTarget(): void {
    markedRow?.classList.remove(dropClass, invalidDropClass, 'tree-multi-drop-target')
    markedRow?.removeAttribute('data-drop-type')
    markedRow = undefined
    state.dropTarget = undefined
    state.dropType = undefined
  }

  function showDragImage(event: DragEvent, nodes: Node[], sourceElement: HTMLElement): void {
    const image = createDragImage?.({ nodes, sourceElement, event }) ?? defaultDragImage(nodes)
    Object.assign(image.style, { position: 'fixed', top: '-1000px', left: '-1000px', zIndex: '10000', pointerEvents: 'none' })
    document.body.append(image)
    event.dataTransfer?.setDragImage(image, -IMAGE_OFFSET, -IMAGE_OFFSET)
    // The browser copies the picture after this event.
    requestAnimationFrame(() => setTimeout(() => image.remove(), 50))
  }

  function handleDragStart(event: DragEvent, node: Node): void {
    const selected = allowMultiDrag && isNodeSelected(node) ? getSelectedNodes() : []
    const nodes = selected.length > 1 ? selected : [node]
    if (pressed?.closest(CONTROLS) || !nodes.every(allowDrag)) {
      event.preventDefault()
      return
    }
    const draggedNodes = withoutDescendants(nodes)
    const draggedElement = event.currentTarget as HTMLElement
    Object.assign(state, {
      isDragging: true,
      draggedNodes,
      draggedNode: node,
      draggedElement,
      draggedKeys: new Set(draggedNodes.map(({ key }) => key)),
      dragInitiatorKey: node.key,
    })
    for (const dragged of draggedNodes)
      rowOf(dragged)?.classList.add(dragClass)
    if (event.dataTransfer) {
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', draggedNodes.map(({ key }) => key).join(','))
    }
    showDragImage(event, draggedNodes, draggedElement)
  }

  function handleDragEnd(_event?: DragEvent): void {
    clearTarget()
    for (const node of state.draggedNodes)
      rowOf(node)?.classList.remove(dragClass)
    Object.assign(state, idle<Node>())
  }

  function handleDragOver(event: DragEvent, node: Node): void {
    event.preventDefault()
    event.stopPropagation()
    if (!state.isDragging)
      return
    const type = dropTypeOf(event, node)
    const isAllowed = isDropAllowed(state.draggedNodes, node, type)
    if (event.dataTransfer)
      event.dataTransfer.dropEffect = isAllowed ? 'move' : 'none'
    if (state.dropTarget?.key === node.key && state.dropType === type)
      return
    clearTarget()
    state.dropTarget = node
    state.dropType = type
    markedRow = event.currentTarget as HTMLElement
    markedRow.classList.add(isAllowed ? dropClass : invalidDropClass)
    if (state.draggedNodes.length > 1)
      markedRow.classList.add('tree-multi-drop-target')
    if (isAllowed)
      markedRow.dataset.dropType = type
  }

  function handleDragLeave(event: DragEvent, node: Node): void {
    event.preventDefault()
    event.stopPropagation()
    const row = event.currentTarget as HTMLElement
    if (row.contains(event.relatedTarget as HTMLElement | null) || state.dropTarget?.key !== node.key)
      return
    setTimeout(() => {
      if (markedRow === row && state.dropTarget?.key === node.key)
        clearTarget()
    }, LEAVE_DELAY)
  }

  async function handleDrop(event: DragEvent, node: Node): Promise<void> {
    event.preventDefault()
    event.stopPropagation()
    const dragged = [...state.draggedNodes]
    if (!dragged.length)
      return
    const row = event.currentTarget as HTMLElement
    const type = dropTypeOf(event, node)
    const moving = isDropAllowed(dragged, node, type) ? dragged.filter(one => !isDropNoop(one, node, type)) : []
    clearTarget()
    try {
      if (moving.length > 1)
        await onMultiDrop?.(moving, node, type)
      else if (moving[0])
        await onDrop?.(moving[0], node, type)
      if (moving.length) {
        row.classList.add('tree-drop-flash')
        setTimeout(() => row.classList.remove('tree-drop-flash'), FLASH_TIME)
      }
    }
    catch {
      // The caller has reported why it could not move them.
    }
    finally {
      handleDragEnd()
    }
  }

  /** For what is no row and takes nodes all the same. */
  const listenersOf = (target: Node) => ({
    dragover: (event: DragEvent) => handleDragOver(event, target),
    dragleave: (event: DragEvent) => handleDragLeave(event, target),
    drop: (event: DragEvent) => handleDrop(event, target),
  })

  return { dragState: state as Readonly<DragState<Node>>, isDropAllowed, listenersOf, handleDragStart, handleDragEnd, handleDragOver, handleDragLeave, handleDrop }
}
