import { z } from 'zod'

/** When something was written, as files tell it. What is no time counts as missing. */
export const databaseTime = z.string().regex(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(?:\.\d{3})?$/).nullish().catch(null)
