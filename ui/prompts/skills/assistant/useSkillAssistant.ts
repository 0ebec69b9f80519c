/*
 * Keeps the options, the running tools and the chosen model behind the assistant for skills. `run`
 * passes the prompt, temperature and reader that fit a tool to its own `useModelTool`, which is
 * also what `reset` clears. `canRun` guards `run`, so nothing is sent without a model and some
 * text to work on. `findModel` fills in a model only where none is set.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { TagSuggestion } from '#ui/kit/assistant/PromptAITaggerResult.vue'
import type { SkillDraft } from '../page/useSkillEditor.ts'
import type { ActivationOptions, GeneratorOptions, ImproverOptions } from './skillInstructions.ts'
import { StorageSerializers, useSessionStorage } from '@vueuse/core'
import { reactive } from 'vue'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { readSuggestedTags } from '../../studio/assistant/toolReplies.ts'
import { useModelTool } from '../../studio/assistant/useModelTool.ts'
import { readSkillReply } from './readSkillReply.ts'
import { activationMessage, generatorMessage, improverMessage, SKILL_IMPROVER_SYSTEM_PROMPT, SKILL_TAGGER_SYSTEM_PROMPT, SKILL_WRITER_SYSTEM_PROMPT, taggerMessage } from './skillInstructions.ts'

/**
 * Builds new objects at each call. The reactive options are edited in place, so a shared constant
 * would change with them and `reset` would have no defaults to return to.
 */
function startOptions() {
  return {
    generator: {
      description: '',
      style: 'structured',
      includeChecklist: true,
      checklistItems: 5,
      includeExamples: true,
      exampleCount: 2,
      includeTags: true,
      maxTags: 3,
    } as GeneratorOptions,
    improver: { focus: 'activation', strength: 'medium', customInstructions: '' } as ImproverOptions,
    activation: { precision: 'balanced', customInstructions: '' } as ActivationOptions,
    tagger: { maxTags: 5, customInstructions: '' },
  }
}

/**
 * Taken from the keys of the options, so a new tool needs an entry there as well as one in
 * `tools`.
 */
export type ToolName = keyof ReturnType<typeof startOptions>

export interface WrittenSkill extends SkillDraft {
  /** The skill as the model has read it. */
  before?: SkillDraft
}

/** Writes, improves and tags the open skill. Options and results stay while the panel is closed, the model also from skill to skill. */
export function useSkillAssistant() {
  const options = reactive(startOptions())
  // These three yield a skill, the tagger yields suggestions. `tools` holds the same instances, so
  // a reset through it also shows in `writers`.
  const writers = { generator: useModelTool<WrittenSkill>(), improver: useModelTool<WrittenSkill>(), activation: useModelTool<WrittenSkill>() }
  const tools = { ...writers, tagger: useModelTool<TagSuggestion>() }
  // Each workspace has models of its own.
  const model = useSessionStorage<ModelInfo | null>(`skills-studio-assistant:${useWorkspacesStore().activeWorkspace?.id}`, null, {
    serializer: StorageSerializers.object,
  })

  // The generator needs only its own description, and the open skill may be empty. For the others
  // either text will do: an empty description with instructions of "\n" is refused, with "Run ls"
  // it is accepted.
  const canRun = (tool: ToolName, { description, instructions }: SkillDraft): boolean =>
    model.value !== null && (tool === 'generator' ? options.generator.description : description + instructions).trim() !== ''

  return {
    options,
    writers,
    tools,
    model,
    canRun,
    /** Begins with the model that the user has assigned to the studio. */
    async findModel(): Promise<void> {
      // Awaited first, so that the assignment is looked up when the providers are ready.
      await useLanguageModelsRegistryStore().ensureInferenceProvidersReady()
      const assignment = await useModelSquadStore().findValidModelSquadAssignmentByTask('skillsStudio')
      // The user may have chosen a model meanwhile.
      model.value ??= assignment?.modelInfo ?? null
    },
    async run(tool: ToolName, draft: SkillDraft): Promise<void> {
      // Also what makes the `model.value!` below hold, as nothing is awaited in between.
      if (!canRun(tool, draft))
        return
      const request = { modelInfo: model.value!, maxOutputTokens: 4096 }
      // A copy, since the draft's fields may be edited while the reply is under way. It is
      // shallow: the array of tags is still the draft's own.
      const before = { ...draft }
      // Gives undefined as long as the reply holds no readable skill, so `before` never appears
      // without a result.
      const readImproved = (reply: string): WrittenSkill | undefined => {
        const improved = readSkillReply(reply)
        return improved && { ...improved, before }
      }
      // The temperature falls from 0.7 for writing to 0.5 for rewriting and 0.3 for tags, as the
      // task leaves less room for variation.
      if (tool === 'generator') {
        await writers.generator.run({
          ...request,
          systemPrompt: SKILL_WRITER_SYSTEM_PROMPT,
          userMessage: generatorMessage(options.generator),
          temperature: 0.7,
          read: readSkillReply,
        })
      }
      else if (tool === 'improver') {
        await writers.improver.run({
          ...request,
          rewrites: draft.instructions,
          systemPrompt: SKILL_IMPROVER_SYSTEM_PROMPT,
          userMessage: improverMessage(draft, options.improver),
          temperature: 0.5,
          read: readImproved,
        })
      }
      else if (tool === 'activation') {
        // The reply is meant to be a head alone, so `instructions` in the result is normally
        // empty; the full text remains in `before`.
        await writers.activation.run({
          ...request,
          systemPrompt: SKILL_IMPROVER_SYSTEM_PROMPT,
          userMessage: activationMessage(draft, options.activation),
          temperature: 0.5,
          read: readImproved,
        })
      }
      else {
        await tools.tagger.run({
          ...request,
          systemPrompt: SKILL_TAGGER_SYSTEM_PROMPT,
          userMessage: taggerMessage(draft, options.tagger),
          temperature: 0.3,
          read: reply => readSuggestedTags(reply, { existing: draft.tags, maxTags: options.tagger.maxTags }),
        })
      }
    },
    // Assigns into the existing object, so whatever is bound to these options stays connected.
    // Other tools and the model are left alone.
    reset(tool: ToolName): void {
      Object.assign(options[tool], startOptions()[tool])
      tools[tool].reset()
    },
  }
}

export type SkillAssistant = ReturnType<typeof useSkillAssistant>
