import { forgetUnsavedWork } from './unsavedWork.ts'

/** Starts every screen and store anew, so that nothing of the previous workspace stays. */
export function useAppRefresh() {
  return {
    refresh(path?: string): void {
      if (path)
        history.replaceState(null, '', path)
      forgetUnsavedWork()
      location.reload()
    },
  }
}
