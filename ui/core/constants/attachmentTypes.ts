/** What the file pickers and the drop areas of attachments take: media types and endings. */
export const SUPPORTED_KNOWN_FILE_ATTACHMENT_TYPES = [
  'application/pdf',
  'text/csv',
  'application/json',
  'text/md',
  'text/rtf',
  'text/plain',
  'application/text',
  'application/xhtml+xml',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/vnd.ms-excel',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  '.txt',
  '.log',
  'text/markdown',
  '.md',
  '.markdown',
  '.html',
  '.vue',
  '.js',
  '.tsx',
  '.py',
  '.pptx',
]

/** With the empty type: the browser does not know every text file's type. */
export const supportedFileTypes = [...SUPPORTED_KNOWN_FILE_ATTACHMENT_TYPES, '']
export const SUPPORTED_ATTACHMENT_EXTENSIONS = ['.txt', '.json', '.xml', '.csv', '.markdown', '.md', '.docx', '.xls', '.xlsx']
export const supportedImageTypes = ['image/jpeg', 'image/png']

/** Names of the kinds of attachments. */
export const ATTACHMENT_TYPES_LABEL = {
  image: 'Image',
  webpage: 'Webpage',
  document: 'Document',
  youTubeLink: 'YouTube Link',
} as const
