/** The part of the package that the host uses. */
declare module 'x11' {
  // The value counts only when the error is null.
  export type Reply<T = void> = (error: Error | null, value: T) => void

  export interface XClient {
    InternAtom: (onlyIfExists: boolean, name: string, reply: Reply<number>) => void
    /**
     * Offset and length count units of four bytes: the length of 1000 in `numbers` reads at most
     * 4000 bytes.
     */
    GetProperty: (
      remove: 0 | 1,
      window: number,
      property: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<{ type: number, data: Buffer }>,
    ) => void
    /**
     * Takes no reply, so a failure can only arrive through the `error` event.
     */
    ChangeProperty: (mode: 0 | 1 | 2, window: number, property: number, type: number, format: 8 | 16 | 32, data: number[]) => void
    SendClientMessage: (destination: number, window: number, type: number, format: 8 | 16 | 32, data: number[], reply: Reply) => void
    /**
     * Modifiers come before the key here, but after it in `UngrabKey`. Both are plain numbers, so
     * the compiler does not notice a swap.
     */
    GrabKey: (window: number, ownerEvents: boolean, modifiers: number, key: number, pointerMode: number, keyboardMode: number, reply: Reply) => void
    UngrabKey: (window: number, key: number, modifiers: number, reply: Reply) => void
    /**
     * Gives one inner list for each key code, starting at `firstKey`.
     */
    GetKeyboardMapping: (firstKey: number, count: number, reply: Reply<number[][]>) => void
    require: (extension: string, reply: Reply<unknown>) => void
    on:
      & ((event: 'event', listener: (event: { name: string, keycode: number, buttons: number }) => void) => void)
      & ((event: 'error', listener: (error: Error) => void) => void)
      & ((event: 'end', listener: () => void) => void)
    close: () => void
  }

  export interface XDisplay {
    client: XClient
    screen: { root: number, pixel_width: number, pixel_height: number }[]
    min_keycode: number
    max_keycode: number
  }

  const x11: {
    /**
     * Returns the client before the connection stands, so that an `error` listener can be added in
     * time; the display follows through `ready`.
     */
    createClient: (ready: Reply<XDisplay>) => XClient
    keySyms: Record<string, { code: number }>
  }
  export default x11
}
