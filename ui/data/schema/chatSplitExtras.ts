import { z } from 'zod'

const planEntry = z.object({
  id: z.string(),
  content: z.string(),
  priority: z.enum(['high', 'medium', 'low']),
  status: z.enum(['pending', 'in_progress', 'completed']),
  startedAt: z.number().nullish(),
  completedAt: z.number().nullish(),
})

const usage = z.object({
  inputTokens: z.number().nullish(),
  outputTokens: z.number().nullish(),
  cachedReadTokens: z.number().nullish(),
  cachedWriteTokens: z.number().nullish(),
  totalTokens: z.number().nullish(),
  used: z.number().nullish(),
  size: z.number().nullish(),
  cost: z.object({ amount: z.number().nullish(), currency: z.string().nullish() }).nullish(),
})

const gitState = z.object({
  gitRoot: z.string().nullish(),
  workspacePath: z.string().nullish(),
  selectedBranch: z.string().nullish(),
  branch: z.string().nullish(),
  commitSha: z.string().nullish(),
  worktreePath: z.string().nullish(),
  useWorktree: z.boolean().nullish(),
  switches: z.array(z.looseObject({})).nullish(),
  updatedAt: z.number().nullish(),
})

/** What a split remembers of itself. Fields that are not listed pass through untouched. */
export const chatSplitExtras = z.looseObject({
  isBookmarked: z.boolean().nullish(),
  /** Per message id, the index of the child that the user follows. */
  activeLineagePath: z.record(z.string(), z.number()).nullish(),
  isHidden: z.boolean().nullish(),
  isDocked: z.boolean().nullish(),
  foldingMarkerMessageId: z.string().nullish(),
  syncState: z.boolean().nullish(),
  /** The split's own system prompt, and the text that a persona has joined to it. */
  promptBeforePersona: z.object({ text: z.string(), joined: z.string() }).nullish(),
  attachmentsStudioDynamicSelection: z.looseObject({ includeAllAttachments: z.boolean().optional(), folderIds: z.array(z.string()).optional() }).nullish(),
  attachmentsStudioDynamicSelectionOverridesProject: z.boolean().nullish(),
  agentModeSessionRuntimeModelId: z.string().nullish(),
  agentModeSessionRuntimeReasoningValue: z.union([z.string(), z.number()]).nullish(),
  agentModeSessionRuntimeModeId: z.string().nullish(),
  agentModeImportedSourceSessionId: z.string().nullish(),
  /** For each session of a coding agent, the last reply that it has written here. */
  agentModeLastReplies: z.record(z.string(), z.string()).nullish(),
  agentModeStartWithoutFolder: z.boolean().optional(),
  agentModePlan: z.object({ entries: z.array(planEntry), createdAt: z.number().nullish() }).nullish(),
  agentModePlanMarkdown: z.string().nullish(),
  agentModeBranchState: z.object({
    activeLeafMessageId: z.string().nullish(),
    draftParentIds: z.array(z.string()).nullish(),
    activeChildByParentId: z.record(z.string(), z.string().nullable()).nullish(),
  }).nullish(),
  agentModeLatestUsage: usage.nullish(),
  agentModeGitState: gitState.nullish(),
  imageStudioState: z.record(z.string(), z.unknown()).nullish(),
})

export type ChatSplitExtras = z.infer<typeof chatSplitExtras>
