export type LockDialog = 'setup' | 'rotate' | 'disable' | 'unlock'

export interface Passphrases { current: string, next: string, confirmation: string }

const MIN_LENGTH = 8

/** What keeps a dialog from being sent: the field at fault and the message's key. Nothing when all is well. */
export function passphraseProblem(dialog: LockDialog, { current, next, confirmation }: Passphrases): { field: keyof Passphrases, message: string } | undefined {
  const problem = (field: keyof Passphrases, name: string) => ({ field, message: `settings.workspaceLock.${name}` })
  if (dialog !== 'setup' && !current)
    return problem('current', 'enterPassphrase')
  if (dialog === 'disable' || dialog === 'unlock')
    return undefined
  if (next.length < MIN_LENGTH)
    return problem('next', 'errorMinLength')
  return next === confirmation ? undefined : problem('confirmation', 'errorMismatch')
}
