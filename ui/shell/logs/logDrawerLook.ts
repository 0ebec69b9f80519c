/** Log lines are long: the drawer is as wide as a small window, and takes a good part of a large one. */
export const logDrawerLook = { content: 'w-full max-w-full sm:max-w-full md:w-3/5 xl:w-2/5', body: 'flex min-h-0 flex-col' }
