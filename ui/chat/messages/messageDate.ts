const DATABASE_TIME = /^\d{4}-\d{2}-\d{2} [\d:.]+$/

/** When a message was written. The database keeps UTC without saying so. */
export function messageDate(createdAt: string | null | undefined): Date | undefined {
  const date = new Date(createdAt ? (DATABASE_TIME.test(createdAt) ? `${createdAt.replace(' ', 'T')}Z` : createdAt) : Number.NaN)
  return Number.isNaN(date.getTime()) ? undefined : date
}
