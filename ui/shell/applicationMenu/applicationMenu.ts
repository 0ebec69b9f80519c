import type { MenuRole, MenuTemplate, MenuItem as TemplateItem } from '#shared/channels/menu.ts'
import type { KeyModifier } from '#ui/core/typing/keyBinding.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { isTextField, prepare, stepThroughHistory } from '#ui/core/typing/fieldHistory.ts'
import { keyOfCode, latinKey } from '#ui/core/typing/keyBinding.ts'
import { typeAtCaret } from '#ui/core/typing/typeInto.ts'

const insertText = (text: string) => text !== '' && typeAtCaret(text)
const step = (direction: 'undo' | 'redo') => () => stepThroughHistory(document.activeElement, direction) || document.execCommand(direction)
/** The browser announces no change that a command from here makes, so the field's history is told first. */
function change(command: 'cut' | 'delete') {
  return () => {
    if (isTextField(document.activeElement))
      prepare(document.activeElement)
    document.execCommand(command)
  }
}

/** Reads the selected text aloud. */
function startSpeaking(): void {
  speechSynthesis.cancel()
  speechSynthesis.speak(new SpeechSynthesisUtterance(getSelection()?.toString()))
}

/** Pastes as the keys do: listeners may take pasted files, and only what none takes is inserted as text. */
async function paste(): Promise<void> {
  const clipboardData = new DataTransfer()
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const content = await item.getType(type)
      if (type.startsWith('text/'))
        clipboardData.setData(type, await content.text())
      else if (type.startsWith('image/'))
        clipboardData.items.add(new File([content], `image.${type.split('/').at(-1)}`, { type }))
    }
  }
  const isFree = document.activeElement?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  if (isFree)
    insertText(clipboardData.getData('text/plain'))
}

export type MenuAction = Extract<TemplateItem, { kind: 'role' | 'command' }>

/** What the page does itself, on the field that has the keyboard. */
export const editingRoles: { [Role in MenuRole]?: () => unknown } = {
  undo: step('undo'),
  redo: step('redo'),
  cut: change('cut'),
  copy: () => document.execCommand('copy'),
  paste,
  pasteAndMatchStyle: async () => insertText(await navigator.clipboard.readText()),
  delete: change('delete'),
  selectAll: () => document.execCommand('selectAll'),
  startSpeaking,
  stopSpeaking: () => speechSynthesis.cancel(),
}
const WINDOW_ROLES: readonly MenuRole[] = [
  'close',
  'minimize',
  'zoom',
  'resetZoom',
  'zoomIn',
  'zoomOut',
  'togglefullscreen',
  'reload',
  'forceReload',
  'toggleDevTools',
]

function canRun(item: TemplateItem): boolean {
  if (item.kind !== 'role' || item.role === 'quit' || item.role in editingRoles)
    return true
  // The page cannot change the window of a user's own browser.
  return WINDOW_ROLES.includes(item.role) && (globalThis.desktopApi?.isOwnWindow ?? false)
}

/** Without separators at the ends or side by side, which rows that cannot run leave behind. */
function tidy(items: TemplateItem[]): TemplateItem[] {
  const usable = items.filter(canRun)
  return usable.filter((item, index) => item.kind !== 'separator' || (index > 0 && index < usable.length - 1 && usable[index - 1]!.kind !== 'separator'))
}

/** The desktop process writes English; the menu with the program's own name keeps it. */
const MENUS = ['File', 'Edit', 'View', 'Window', 'Speech']
const menuLabel = (label: string) => MENUS.includes(label) ? t(`applicationMenu.menus.${label}`) : label

/** By these names a menu knows which keys are called otherwise on the user's keyboard. */
const MODIFIERS: Record<string, KeyModifier> = { Cmd: 'meta', Ctrl: 'ctrl', Alt: 'alt', Shift: 'shift' }

function toRows(items: TemplateItem[], run: (action: MenuAction) => void): MenuItem[] {
  return tidy(items).map((item) => {
    if (item.kind === 'separator')
      return { separator: true }
    if (item.kind === 'submenu')
      return { label: menuLabel(item.label), items: toRows(item.items, run) }
    return {
      label: item.kind === 'role' ? t(`applicationMenu.roles.${item.role}`) : t(`applicationMenu.commands.${item.id.replace(':', '.')}`),
      kbds: item.accelerator?.split('+').map(key => MODIFIERS[key] ?? key),
      command: () => run(item),
    }
  })
}

/** The desktop's menu bar as one menu, each of its menus a sub-menu. */
export function toApplicationMenu(template: MenuTemplate, run: (action: MenuAction) => void): MenuItem[] {
  return template
    .map(({ label, items }) => ({ label: label ? menuLabel(label) : t('applicationMenu.help'), items: toRows(items, run) }))
    .filter(({ items }) => items.length > 0)
}

function matches(accelerator: string, event: KeyboardEvent): boolean {
  const { code, ctrlKey, metaKey, altKey, shiftKey } = event
  const parts = accelerator.split('+')
  const key = latinKey(event)
  const isLetter = code.startsWith('Key') || /^[a-z]$/i.test(key)
  // Signs and digits go by their place: Shift turns "." into another character.
  return ((!isLetter && keyOfCode(code)) || key).toLowerCase() === parts.at(-1)!.toLowerCase()
    && ctrlKey === parts.includes('Ctrl') && metaKey === parts.includes('Cmd')
    && shiftKey === parts.includes('Shift') && altKey === parts.includes('Alt')
}

/** The action whose keys were pressed. */
export function findMenuAction(template: MenuTemplate, event: KeyboardEvent): MenuAction | undefined {
  const actions = template.flatMap(({ items }) => items).filter(item => item.kind === 'role' || item.kind === 'command')
  return actions.find(item => canRun(item) && item.accelerator && matches(item.accelerator, event))
}
