/*
 * Checks the tree helpers without rendering anything: plain node lists go in, and keys, flags or
 * booleans come out. The tests of nodes, dropping and expansion work on small trees or key lists,
 * while those of selection feed the result of one click into the next, as a tree component would.
 * The last test uses a store that fails for one folder, to follow the undoing of an expansion.
 */
import type { TreeNode } from '#ui/core/treeNodes.ts'
import { describe, expect, it } from 'vitest'
import { ref } from 'vue'
import { collectFolderKeys, collectTreeLineage, filterTree, findTreeNode, flattenTree, isTreeNodeBelow, removeTreeNode } from '#ui/core/treeNodes.ts'
import { canDrop, withoutDescendants } from './treeDrop.ts'
import { selectTreeRow } from './treeSelection.ts'
import { useTreeFolderExpansion } from './useTreeFolderExpansion.ts'

const leaf = (key: string): TreeNode => ({ key, type: 'item', label: key })
/**
 * Builds a new tree at each call, since removeTreeNode changes the one that it is given.
 */
function makeTree(): TreeNode[] {
  return [
    { key: 'a', type: 'folder', children: [leaf('a1'), { key: 'b', type: 'folder', children: [leaf('b1')] }] },
    leaf('c'),
  ]
}
const keys = (nodes: TreeNode[]) => nodes.map(node => node.key)

describe('tree nodes', () => {
  it('shows children only below an expanded node', () => {
    const shown = (expanded: Record<string, boolean>) => flattenTree(makeTree(), expanded).map(({ node, depth }) => `${depth}${node.key}`)
    // b is expanded, but its parent a is closed, so neither b nor b1 gets a row.
    expect(shown({ b: true })).toEqual(['0a', '0c'])
    expect(shown({ a: true, b: true })).toEqual(['0a', '1a1', '1b', '2b1', '0c'])
  })

  it('filters to the matches and their way from the top', () => {
    const [folder, ...rest] = filterTree(makeTree(), node => node.key === 'b1')
    expect(rest).toEqual([])
    // a1 lies beside the way to b1 and is dropped, although its parent stays.
    expect(keys(folder!.children!)).toEqual(['b'])
  })

  it('finds, relates and removes nodes by key and type', () => {
    const tree = makeTree()
    // The key b exists, but it belongs to a folder, so asking for an item finds nothing.
    expect(findTreeNode('b', tree, 'item')).toBeUndefined()
    expect(keys(collectTreeLineage('b1', tree))).toEqual(['a', 'b', 'b1'])
    expect(keys(collectTreeLineage('b1', tree, false))).toEqual(['a', 'b'])
    expect([isTreeNodeBelow('b1', 'a', tree), isTreeNodeBelow('a', 'b', tree)]).toEqual([true, false])
    expect(collectFolderKeys(tree)).toEqual(['a', 'b'])
    removeTreeNode('b', tree, 'folder')
    expect(keys(tree[0]!.children!)).toEqual(['a1'])
  })
})

describe('selection', () => {
  const rows = flattenTree(Array.from({ length: 9 }, (_, index) => leaf(String(index + 1))), {})
  // The state is spread last: passing an earlier result replaces the empty selection and brings
  // its anchor along.
  const click = (key: string, modifiers = {}, state: { selected?: Record<string, boolean>, anchor?: string } = {}, metaKeySelection = true) => selectTreeRow({
    rows,
    key,
    selected: {},
    mode: 'multiple',
    metaKeySelection,
    modifiers: { shiftKey: false, metaKey: false, ctrlKey: false, ...modifiers },
    ...state,
  })
  // Keys that look like whole numbers are listed in ascending order, so the digits do not depend
  // on the order of the clicks.
  const chosen = ({ selected }: { selected: Record<string, boolean> }) => Object.keys(selected).join('')

  it('draws ranges from the row that was clicked without Shift', () => {
    const first = click('5')
    const up = click('2', { shiftKey: true }, first)
    const down = click('7', { shiftKey: true }, up)
    // A click with Shift leaves the anchor at 5. The second range therefore runs from 5 to 7, not
    // from 2 to 7.
    expect([up, down].map(chosen)).toEqual(['2345', '567'])
  })

  it('adds and removes with Ctrl only where that is switched on', () => {
    const first = click('5')
    expect(chosen(click('6', { ctrlKey: true }, first))).toBe('56')
    expect(chosen(click('5', { ctrlKey: true }, first))).toBe('')
    // With metaKeySelection off, Ctrl is ignored and the click selects 6 alone.
    expect(chosen(click('6', { ctrlKey: true }, first, false))).toBe('6')
  })

  it('starts anew when the anchor is folded away', () => {
    // The anchor has no row, so its index is -1 and the click counts as a plain one.
    expect(chosen(click('3', { shiftKey: true }, { anchor: 'hidden' }))).toBe('3')
  })
})

describe('dropping', () => {
  const tree = makeTree()
  const [folder, item] = tree as [TreeNode, TreeNode]
  const inner = folder.children![1]!
  // The test for a node that is there already compares objects, not keys, so dragged nodes and
  // targets must come from this one tree.
  const tests = { allowDrop: () => true, isDropNoop: (node: TreeNode, target: TreeNode) => Boolean(target.children?.includes(node)) }

  it('moves a folder with what it holds, not its contents besides', () => {
    expect(withoutDescendants([folder.children![0]!, folder, item])).toEqual([folder, item])
  })

  it.each([
    ['a folder into its own sub-folder', [folder], inner, false],
    ['a folder onto itself', [folder], folder, false],
    ['an item into the folder it is in', [folder.children![0]!], folder, false],
    ['two items of which one is there already', [folder.children![0]!, item], folder, true],
  ])('%s', (_, dragged, target, expected) => {
    // In the last case a1 is passed over because it is in the folder already, and c counts as one
    // move, which is enough. In the third nothing is left to move.
    expect(canDrop(dragged, target, tests)).toBe(expected)
  })
})

describe('folder expansion', () => {
  it('undoes only what could not be stored and was not changed since', async () => {
    const expandedKeys = ref<Record<string, boolean>>({ a: true })
    const { areAllFoldersExpanded, setFolderExpanded, toggleAllFolders } = useTreeFolderExpansion({
      expandedKeys,
      folderIds: ['a', 'b', 'c'],
      persistExpanded: async (id) => {
        if (id === 'b')
          throw new Error('disk full')
      },
    })
    const isDone = toggleAllFolders()
    // Read before the promise is awaited: the folders open without waiting for the store.
    expect(areAllFoldersExpanded.value).toBe(true)
    await isDone
    // b returns to what it was before, and c is still stored after the failure of b.
    expect(expandedKeys.value).toEqual({ a: true, b: false, c: true })

    const failing = setFolderExpanded('b', true)
    // Runs before the rejection is handled. persist then no longer finds the value that it tried
    // to store, and leaves the folder alone.
    expandedKeys.value = { ...expandedKeys.value, b: false }
    await failing
    expect(expandedKeys.value.b).toBe(false)
  })
})
