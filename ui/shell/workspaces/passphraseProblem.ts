export type LockDialog = 'setup' | 'rotate' | 'disable' | 'unlock'

export interface Passphrases { current: string, next: string, confirmation: string }

const MIN_LENGTH = 8

/** Message key of what keeps a dialog from being sent; nothing when all is well. */
export function passphraseProblem(dialog: LockDialog, { current, next, confirmation }: Passphrases): string | undefined {
  const problem = {
    setup: next.length < MIN_LENGTH && 'errorMinLength',
    rotate: (!current || next.length < MIN_LENGTH) && 'errorInvalid',
    disable: !current && 'enterPassphrase',
    unlock: !current && 'enterPassphrase',
  }[dialog] || ((dialog === 'setup' || dialog === 'rotate') && next !== confirmation && 'errorMismatch')
  return problem ? `settings.workspaceLock.${problem}` : undefined
}
