/** The date and time of now, as models read them beside what was fetched. */
export const timeForModels = (): string => new Date().toString().slice(0, 21)
