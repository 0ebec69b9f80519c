/*
 * Describes the menu bar as plain data, with one layout for macOS and one for the other systems.
 * Entries are either roles, known by a standard name, or commands with an id and a label of their
 * own. Nothing is carried out here; the names and ids are matched to actions elsewhere. The View
 * and Help menus are built once and put into whichever layout is returned.
 */
import type { MenuItem, MenuRole, MenuTemplate } from '#shared/channels/menu.ts'
import { hasAddress } from '#shared/addresses.ts'

/**
 * The same object stands in many places of the template, so it must not be changed after it is
 * built.
 */
const separator: MenuItem = { kind: 'separator' }

/**
 * Without a shortcut the `accelerator` key is left out altogether instead of being present as
 * undefined.
 */
function role(name: MenuRole, accelerator?: string): MenuItem {
  return accelerator ? { kind: 'role', role: name, accelerator } : { kind: 'role', role: name }
}

function command(id: MenuCommandId, label: string, accelerator?: string): MenuItem {
  return accelerator ? { kind: 'command', id, label, accelerator } : { kind: 'command', id, label }
}

/**
 * Expands to seven ids, from `mode:normal` to `openDocumentation`. The type ties `command` here to
 * the table of actions in the menu area.
 */
export type MenuCommandId
  = | `mode:${'normal' | 'zen' | 'focus'}`
    | `fontSize:${'increase' | 'decrease' | 'reset'}`
    | 'openDocumentation'

interface MenuOptions {
  isMac: boolean
  isDev: boolean
  name: string
}

export function buildMenuTemplate({ isMac, isDev, name }: MenuOptions): MenuTemplate {
  const view: MenuItem[] = [
    ...isDev ? [role('reload'), role('forceReload'), role('toggleDevTools', 'F12'), separator] : [],
    role('resetZoom'),
    role('zoomIn'),
    role('zoomOut'),
    role('togglefullscreen'),
    separator,
    command('mode:normal', 'Normal Mode'),
    command('mode:zen', 'Zen Mode'),
    command('mode:focus', 'Focus Mode'),
    separator,
    // The Control key on every system, macOS included.
    command('fontSize:increase', 'Increase Font Size', 'Ctrl+Shift+.'),
    command('fontSize:decrease', 'Decrease Font Size', 'Ctrl+Shift+,'),
    command('fontSize:reset', 'Reset Font Size', 'Ctrl+Shift+0'),
  ]
  // An empty list disappears when spread into the layouts, so without a documentation address
  // there is no Help menu at all.
  const help: MenuTemplate = hasAddress('documentation') ? [{ role: 'help', items: [command('openDocumentation', 'Browse Vorn Studio Docs')] }] : []

  // Quit goes under File here, since the menu named after the program exists on macOS alone;
  // there, File holds `close` instead.
  if (!isMac) {
    return [
      { label: 'File', items: [role('quit', 'Ctrl+Q')] },
      { label: 'Edit', items: [role('undo'), role('redo'), separator, role('cut'), role('copy'), role('paste'), role('delete'), separator, role('selectAll')] },
      { label: 'View', items: view },
      { label: 'Window', items: [role('minimize'), role('zoom'), role('close', 'Ctrl+Shift+W')] },
      ...help,
    ]
  }
  const speech: MenuItem = { kind: 'submenu', label: 'Speech', items: [role('startSpeaking'), role('stopSpeaking')] }
  return [
    {
      label: name,
      items: [
        role('about'),
        separator,
        role('services'),
        separator,
        role('hide', 'Cmd+H'),
        role('hideothers', 'Cmd+Shift+H'),
        separator,
        role('quit', 'Cmd+Q'),
      ],
    },
    { label: 'File', items: [role('close', 'Cmd+Shift+W')] },
    {
      label: 'Edit',
      items: [
        role('undo'),
        role('redo'),
        separator,
        role('cut'),
        role('copy'),
        role('paste'),
        role('pasteAndMatchStyle'),
        role('delete'),
        role('selectAll'),
        separator,
        speech,
      ],
    },
    { label: 'View', items: view },
    { label: 'Window', items: [role('minimize'), role('zoom'), separator, role('front'), separator] },
    ...help,
  ]
}
