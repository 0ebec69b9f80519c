import type { TreeFlags, TreeRow } from '#ui/core/treeNodes.ts'

interface SelectionStep {
  rows: TreeRow[]
  key: string
  selected: TreeFlags
  /** The row from which a range is drawn. */
  anchor?: string
  mode: 'single' | 'multiple'
  /** Meta or Ctrl adds and takes away single rows. */
  metaKeySelection: boolean
  modifiers: { shiftKey: boolean, metaKey: boolean, ctrlKey: boolean }
}

/** What is selected, and where the next range begins, after a row was clicked. */
export function selectTreeRow({ rows, key, selected, anchor, mode, metaKeySelection, modifiers }: SelectionStep): { selected: TreeFlags, anchor: string } {
  const indexOf = (wanted: string): number => rows.findIndex(({ node }) => String(node.key) === wanted)
  if (mode === 'multiple' && modifiers.shiftKey && anchor !== undefined) {
    const ends = [indexOf(anchor), indexOf(key)].sort((a, b) => a - b)
    if (ends[0]! >= 0)
      return { selected: Object.fromEntries(rows.slice(ends[0], ends[1]! + 1).map(({ node }) => [String(node.key), true])), anchor }
  }
  if (mode === 'multiple' && metaKeySelection && (modifiers.metaKey || modifiers.ctrlKey)) {
    const next = Object.entries({ ...selected, [key]: !selected[key] }).filter(([, isSelected]) => isSelected)
    return { selected: Object.fromEntries(next), anchor: key }
  }
  return { selected: { [key]: true }, anchor: key }
}
