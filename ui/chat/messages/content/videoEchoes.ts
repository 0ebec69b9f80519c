const HAS_ECHOES = /<video|the video\b|'s the video|video tag/i
/** Code is matched first, so that what it shows stays. */
const CODE_OR_VIDEO = /(```[\s\S]*?(?:```|(?![\s\S]))|~~~[\s\S]*?(?:~~~|(?![\s\S]))|`[^`\n]*`)|(?:here(?: is|'s) the video:\s*)?<video\b[\s\S]*?<\/video>|here(?: is|'s) the video:[ \t]*$|your browser does not support the video tag\.?/gim

/** Models repeat the markup of videos that they were told of. Those are shown as attachments. */
export const stripVideoEchoes = (text: string): string => HAS_ECHOES.test(text) ? text.replace(CODE_OR_VIDEO, (_, code?: string) => code ?? '').trim() : text
