import type { ACPPermissionOption, ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import type { ToolArgument } from '../messages/toolArguments.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { readToolArguments } from '../messages/toolArguments.ts'
import { commandOf } from '../messages/toolCommand.ts'

const isReason = (key: string) => /^(?:reason|justification)$/i.test(key)
/** Leaves out how the agent itself decides: the user need not read that. */
const isInternal = (key: string) => /decision/i.test(key) || /execpolicy/i.test(key.replace(/[_-]/g, ''))

export interface PermissionTexts { summary: string, reason: string, details: ToolArgument[] }

/** The agent's title, with the files that are to be changed where it does not name them. */
function nameFiles(title: string, files: readonly string[]): string {
  const isNamed = files.every(path => title.includes(path.split(/[/\\]/).at(-1)!))
  return isNamed ? title : t('labelled', { label: title, value: formatList(files) })
}

/** What a request for a permission says: what is to happen, why, and all else that goes with it. `changedFiles` are those whose changes are known already. */
export function readPermissionRequest(request: ACPPermissionRequest, changedFiles: readonly string[] = []): PermissionTexts {
  const title = request.title.trim()
  const values = readToolArguments(request.rawInput, changedFiles.length > 0)
  const command = commandOf(request.rawInput)
  const summary = command ?? nameFiles(title, changedFiles)
  const given = values.find(({ key }) => isReason(key))?.text.trim()
  const reason = given ?? (command && title.toLowerCase() !== command.toLowerCase() ? title : '')
  const details = values.filter(({ key, text }) =>
    !isReason(key) && !isInternal(key) && !(command && /^(?:command|cmd)$/i.test(key)) && ![summary, reason].includes(text.trim()),
  )
  return { summary, reason, details }
}

export interface PermissionChoice { option: ACPPermissionOption, label: string, keys?: 'Enter' | 'ModEnter' | 'ShiftEscape' }

const KINDS = {
  allow_once: { label: 'allowOnce', keys: 'Enter' },
  // Only the agent's own words say what is permitted from then on.
  allow_always: { label: undefined, keys: 'ModEnter' },
  reject_once: { label: 'deny', keys: 'ShiftEscape' },
} as const
const ORDER = ['reject_once', 'allow_always', 'allow_once']

/** The answers in the order of their buttons. Only the first of a kind has its keys; several of a kind are told apart by their own names. */
export function permissionChoices({ options }: ACPPermissionRequest): PermissionChoice[] {
  const place = ({ kind }: ACPPermissionOption) => ORDER.includes(kind) ? ORDER.indexOf(kind) : ORDER.length
  return options.toSorted((a, b) => place(a) - place(b)).map((option) => {
    const known = KINDS[option.kind as keyof typeof KINDS]
    const ofKind = options.filter(({ kind }) => kind === option.kind)
    return {
      option,
      label: known?.label && ofKind.length === 1 ? t(`agentMode.permission.${known.label}`) : option.name,
      keys: ofKind[0] === option ? known?.keys : undefined,
    }
  })
}

/** Which keys were pressed, if they answer a request. */
export function permissionKeys({ key, shiftKey, altKey, ctrlKey, metaKey, isComposing, repeat }: KeyboardEvent, isMac: boolean): PermissionChoice['keys'] {
  if (altKey || isComposing || repeat)
    return undefined
  const [mod, other] = isMac ? [metaKey, ctrlKey] : [ctrlKey, metaKey]
  if (key === 'Escape')
    return shiftKey && !mod && !other ? 'ShiftEscape' : undefined
  if (key !== 'Enter' || shiftKey || other)
    return undefined
  return mod ? 'ModEnter' : 'Enter'
}
