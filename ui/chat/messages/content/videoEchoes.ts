/** Code is matched first, so that what it shows stays. */
const CODE_OR_VIDEO = /(```[\s\S]*?```|~~~[\s\S]*?~~~|`[^`\n]*`)|(?:here(?: is|'s) the video:\s*)?<video\b[\s\S]*?<\/video>/gi

/** Models repeat the markup of videos that they were told of. Those are shown as attachments. */
export const stripVideoEchoes = (text: string): string => text.includes('<video') ? text.replace(CODE_OR_VIDEO, (_, code?: string) => code ?? '').trim() : text
