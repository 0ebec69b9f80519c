/*
 * Ties the four persona tools to one model and keeps their options, call settings and results
 * together. A run checks that its input is there and that no tool is busy, builds the message from
 * the draft and the options, and hands a reader to the model tool for the reply. The draft itself
 * is not changed here: results stay with their tool for the caller to use. The same four names key
 * the options, the tools and the call settings, which lets run and reset work by name.
 */
import type { ModelCallSettings } from '#ui/data/schema/modelInfo.ts'
import type { FewShotPrompt } from '#ui/data/schema/personaRecords.ts'
import type { TagSuggestion } from '#ui/kit/assistant/PromptAITaggerResult.vue'
import type { PersonaDraft } from '../assistants/personaDraft.ts'
import type { FewShotOptions, GeneratorOptions, ImproverOptions, TaggerOptions } from './personaInstructions.ts'
import type { GeneratedPersona, ImprovedPersona } from './personaReplies.ts'
import { storeToRefs } from 'pinia'
import { reactive } from 'vue'
import { readSuggestedTags } from '#ui/prompts/studio/assistant/toolReplies.ts'
import { useModelTool } from '#ui/prompts/studio/assistant/useModelTool.ts'
import { useStudioModelStore } from '../studioModelStore.ts'
import { FEW_SHOT_SYSTEM_PROMPT, fewShotMessage, generatorMessage, improverMessage, PERSONA_GENERATOR_SYSTEM_PROMPT, PERSONA_IMPROVER_SYSTEM_PROMPT, PERSONA_TAGGER_SYSTEM_PROMPT, taggerMessage } from './personaInstructions.ts'
import { readFewShots, readGeneratedPersona, readImprovedPersona } from './personaReplies.ts'
import { startTraits } from './personaTraits.ts'

/**
 * A function rather than a constant, because each reset needs fresh objects, nested trait profiles
 * included.
 */
function startOptions() {
  return {
    generator: {
      description: '',
      includeTags: true,
      tagCount: 3,
      includeFewShots: true,
      fewShotPairCount: 2,
      traits: startTraits('chattiness', 'formality', 'detailLevel', 'pushback'),
    } as GeneratorOptions,
    improver: { improvementNotes: '', traits: startTraits() } as ImproverOptions,
    tagger: { tagCount: 3, customInstructions: '' } as TaggerOptions,
    fewShots: { pairCount: 2, mode: 'add', customInstructions: '' } as FewShotOptions,
  }
}

export type PersonaToolName = keyof ReturnType<typeof startOptions>

/** The persona as the model has read it. */
interface Sent { systemPrompt: string, description: PersonaDraft['description'] }

/** Writes, improves and tags a persona, and finds examples for it. Options and results stay while the panel is closed. */
export function usePersonaAITools() {
  const options = reactive(startOptions())
  const generator = useModelTool<GeneratedPersona>()
  // Keeps the earlier text beside the improved one, so that the two can be compared even after the
  // draft has moved on.
  const improver = useModelTool<ImprovedPersona & { before: Sent }>()
  const tagger = useModelTool<TagSuggestion>()
  const fewShots = useModelTool<FewShotPrompt[]>()
  // The keys must equal those of startOptions, since both are indexed with a PersonaToolName.
  const tools = { generator, improver, tagger, fewShots }

  const { model } = storeToRefs(useStudioModelStore())
  /** Each tool is called with settings of its own. */
  const callSettings = reactive<Partial<Record<PersonaToolName, ModelCallSettings>>>({})

  // The generator starts from a description and needs no persona yet; the other three need a
  // system prompt to work on. Spaces alone do not count.
  const canRun = (tool: PersonaToolName, { systemPrompt }: PersonaDraft): boolean =>
    model.value !== null && (tool === 'generator' ? options.generator.description : systemPrompt.text).trim() !== ''

  return {
    options,
    tools,
    model,
    callSettings,
    canRun,
    // Returns without a word when the tool cannot run or any of the four is still loading, so a
    // second click starts nothing.
    async run(tool: PersonaToolName, draft: PersonaDraft): Promise<void> {
      if (!canRun(tool, draft) || Object.values(tools).some(({ state }) => state.isLoading))
        return
      // Settings of the tool override those of the model, as they are spread later. A tool without
      // settings spreads undefined, which adds nothing. canRun has already ruled out a missing
      // model.
      const request = { modelInfo: { ...model.value!, ...callSettings[tool] }, maxOutputTokens: 4096 }
      if (tool === 'generator') {
        await generator.run({
          ...request,
          systemPrompt: PERSONA_GENERATOR_SYSTEM_PROMPT,
          userMessage: generatorMessage(options.generator),
          temperature: 0.7,
          read: readGeneratedPersona,
        })
      }
      else if (tool === 'improver') {
        // Taken before the call, because the draft can be edited while the model is writing.
        const before: Sent = { systemPrompt: draft.systemPrompt.text, description: draft.description }
        await improver.run({
          ...request,
          rewrites: draft.systemPrompt.text,
          systemPrompt: PERSONA_IMPROVER_SYSTEM_PROMPT,
          userMessage: improverMessage(draft, options.improver),
          temperature: 0.5,
          read(reply) {
            const improved = readImprovedPersona(reply)
            // An unreadable reply stays undefined instead of becoming an object that holds nothing
            // but the old text.
            return improved && { ...improved, before }
          },
        })
      }
      else if (tool === 'fewShots') {
        await fewShots.run({
          ...request,
          systemPrompt: FEW_SHOT_SYSTEM_PROMPT,
          userMessage: fewShotMessage(draft, options.fewShots),
          temperature: 0.7,
          read: readFewShots,
        })
      }
      else {
        // The tags are copied and the limit is read now, so that the reply is judged by what the
        // model was told and not by later edits.
        const [existing, maxTags] = [[...draft.tags], options.tagger.tagCount]
        await tagger.run({
          ...request,
          systemPrompt: PERSONA_TAGGER_SYSTEM_PROMPT,
          userMessage: taggerMessage(draft, options.tagger),
          temperature: 0.3,
          read: reply => readSuggestedTags(reply, { existing, maxTags }),
        })
      }
    },
    // Brings one tool back to its start and leaves the other three as they are.
    reset(tool: PersonaToolName): void {
      // Assigns into the existing reactive object instead of replacing it, so whoever already
      // holds these options sees the reset. The traits are swapped for a new profile.
      Object.assign(options[tool], startOptions()[tool])
      // Without an entry the next run uses the model's own settings again.
      delete callSettings[tool]
      tools[tool].reset()
    },
  }
}

export type PersonaAITools = ReturnType<typeof usePersonaAITools>
