/*
 * Gathers the engines in one list and finds them by id. MLX takes part where this machine offers
 * it.
 */
import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { LocalEngine } from './localEngine.ts'
import { llamaCppEngine } from './llamaCppEngine.ts'
import { localAIEngine } from './localAI/localAIEngine.ts'
import { isMLXOffered } from './mlx/isMLXOffered.ts'
import { mlxEngine } from './mlx/mlxEngine.ts'

/** The engines of this machine, in the order of the settings. */
export const localEngines: LocalEngine[] = [localAIEngine, ...isMLXOffered ? [mlxEngine] : [], llamaCppEngine]

/**
 * The id must belong to an engine in the list: the `!` hides an undefined from the type checker.
 */
export const findLocalEngine = (id: ModelEngine): LocalEngine => localEngines.find(engine => engine.id === id)!
