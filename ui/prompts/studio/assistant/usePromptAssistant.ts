/*
 * Joins the options, the messages, the model calls and the readers of replies into one assistant
 * with three tools. A run checks that it may start, takes what it needs from the draft, sends the
 * message built from the options and hands the tool a function that reads the reply. Each tool has
 * its own state and result, so starting one does not stop another. The draft is only read here;
 * results stay in the tools.
 */
import type { TagSuggestion } from '#ui/kit/assistant/PromptAITaggerResult.vue'
import type { PromptDraft } from '../page/usePromptEditor.ts'
import type { GeneratorOptions, ImproverOptions, TaggerOptions } from './toolMessages.ts'
import type { GeneratedPrompt, ImprovedPrompt } from './toolReplies.ts'
import { reactive } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useStudioModelsStore } from '../studioModelsStore.ts'
import { PROMPT_GENERATOR_SYSTEM_PROMPT, PROMPT_IMPROVER_SYSTEM_PROMPT, PROMPT_TAGGER_SYSTEM_PROMPT, STRENGTHS } from './toolInstructions.ts'
import { generatorMessage, improverMessage, taggerMessage } from './toolMessages.ts'
import { readGeneratedPrompt, readImprovedPrompt, readSuggestedTags } from './toolReplies.ts'
import { useModelTool } from './useModelTool.ts'

/**
 * Makes new objects on each call, so that edits to the live options cannot change the values that
 * `reset` goes back to.
 */
function startOptions() {
  return {
    generator: {
      description: '',
      category: undefined,
      style: 'structured',
      includeVariables: true,
      maxVariables: 3,
      includeTags: true,
      maxTags: 5,
    } as GeneratorOptions,
    improver: { focus: 'clarity', strength: 'medium', includeVariables: false, maxVariables: 3, customInstructions: '' } as ImproverOptions,
    tagger: { maxTags: 3, customInstructions: '' } as TaggerOptions,
  }
}

/**
 * Follows from the keys above. The names also end the translation keys in `endings`, so a new tool
 * needs its texts there.
 */
export type ToolName = keyof ReturnType<typeof startOptions>

const endings = (tool: ToolName) => ({ stopped: t(`promptStudio.ai.stoppedTool.${tool}`), failed: t(`promptStudio.ai.failedTool.${tool}`) })

/** Writes, improves and tags the open prompt. Options and results stay while the panel is closed. */
export function usePromptAssistant() {
  const models = useStudioModelsStore()
  const options = reactive(startOptions())
  const generator = useModelTool<GeneratedPrompt>(endings('generator'))
  const improver = useModelTool<ImprovedPrompt & { originalText: string }>(endings('improver'))
  const tagger = useModelTool<TagSuggestion>(endings('tagger'))
  const tools = { generator, improver, tagger }

  // The generator starts from its description and needs no draft text; the other two need a text.
  // Blanks alone do not count.
  const canRun = (tool: ToolName, { text }: PromptDraft): boolean =>
    models.assistant !== null && (tool === 'generator' ? options.generator.description : text).trim() !== ''

  return {
    options,
    tools,
    canRun,
    async run(tool: ToolName, draft: PromptDraft): Promise<void> {
      if (!canRun(tool, draft))
        return
      const modelInfo = models.assistant!
      // The tags are copied because the reader uses them only after the reply has come, when the
      // draft's own list may have changed.
      const { text, title, tags } = { ...draft, tags: [...draft.tags] }
      if (tool === 'generator') {
        // Taken before the wait, so that a title derived from the description fits the request
        // that was sent, even if the field is edited meanwhile.
        const { description } = options.generator
        await generator.run({
          modelInfo,
          systemPrompt: PROMPT_GENERATOR_SYSTEM_PROMPT,
          userMessage: generatorMessage(options.generator),
          temperature: 0.7,
          maxOutputTokens: 4096,
          read: reply => readGeneratedPrompt(reply, description),
        })
      }
      else if (tool === 'improver') {
        const { temperature } = STRENGTHS[options.improver.strength]
        // `rewrites` raises the token limit for long texts. At 2.5 bytes per token, 4096 is enough
        // for 10,240 bytes; a text of 20,000 bytes asks for 8000, unless the model's own settings
        // name a limit.
        await improver.run({
          modelInfo,
          systemPrompt: PROMPT_IMPROVER_SYSTEM_PROMPT,
          userMessage: improverMessage(text, options.improver),
          temperature,
          maxOutputTokens: 4096,
          rewrites: text,
          read(reply) {
            const improved = readImprovedPrompt(reply)
            // The result carries the text that the model has read, since the draft may differ by
            // the time the result is used.
            return improved && { ...improved, originalText: text }
          },
        })
      }
      else {
        const { maxTags } = options.tagger
        await tagger.run({
          modelInfo,
          systemPrompt: PROMPT_TAGGER_SYSTEM_PROMPT,
          userMessage: taggerMessage({ title, text, tags }, options.tagger),
          temperature: 0.3,
          maxOutputTokens: 1024,
          read: reply => readSuggestedTags(reply, { existing: tags, maxTags }),
        })
      }
    },
    // Assigns into the existing reactive object, so references to it stay valid. `category` is
    // cleared because the start options list it as undefined. The tool's own reset also aborts a
    // running request.
    reset(tool: ToolName): void {
      Object.assign(options[tool], startOptions()[tool])
      tools[tool].reset()
    },
  }
}

export type PromptAssistant = ReturnType<typeof usePromptAssistant>
