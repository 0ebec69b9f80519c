import rehypeParse from 'rehype-parse'
import rehypeRemark from 'rehype-remark'
import remarkGfm from 'remark-gfm'
import remarkStringify from 'remark-stringify'
import { unified } from 'unified'

// Without the extension a table in an edited message could not be written, and so not saved.
const converter = unified().use(rehypeParse, { fragment: true }).use(rehypeRemark).use(remarkGfm).use(remarkStringify).freeze()

export const convertHtmlToMarkdown = (html: string): string => String(converter.processSync(html))
