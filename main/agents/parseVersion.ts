/** The version that a program tells among other words. */
export const parseVersion = (output: string): string | undefined => /v?(\d+\.\d+(?:\.\d+)?(?:-[\w.]+)?)/i.exec(output)?.[1]
