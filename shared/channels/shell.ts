import type { SuccessRecord } from './statusResult.ts'

export const APP_LIFECYCLE_IPC_CHANNELS = {
  BEFORE_QUIT: 'appLifecycle:beforeQuit',
  BEFORE_QUIT_ACK: 'appLifecycle:beforeQuitAck',
} as const

export interface ShellRequests {
  isDirectory: (path: string) => boolean
  restartApp: () => void
  clearConfigStore: () => SuccessRecord
}

export interface ShellMessages {
  [APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT_ACK]: () => void
}

export interface ShellEvents {
  [APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT]: undefined
}
