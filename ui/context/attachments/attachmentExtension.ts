const LABELS: Record<string, string> = {
  'application/pdf': 'pdf',
  'application/json': 'json',
  'application/msword': 'docx',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/vnd.ms-excel': 'xls',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xls',
  'text/plain': 'txt',
  'image/svg+xml': 'svg',
}

/** The short text on an attachment's icon, by a media type that has one, else by its name, else by any media type. */
export function attachmentExtension({ type, originalName, name }: { type?: string | null, originalName?: string | null, name?: string | null }): string {
  const label = LABELS[type ?? '']
  if (label)
    return label
  const fileName = originalName || name || ''
  return fileName.includes('.') ? fileName.slice(fileName.lastIndexOf('.') + 1) || 'file' : type?.split('/')[1] || '???'
}
