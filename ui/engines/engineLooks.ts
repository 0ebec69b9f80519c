import type { ModelEngine } from '#shared/engines/modelDownload.ts'

/** How the local engines are named and drawn, wherever one is mentioned. `service` is a message key. */
export const engineLooks: Record<ModelEngine, { label: string, icon: string, service: string }> = {
  localai: { label: 'Ollama', icon: 'IconOllama', service: 'localAIService' },
  mlx: { label: 'MLX', icon: 'IconMLX', service: 'mlxService' },
  llamacpp: { label: 'LLaMA.cpp', icon: 'IconLlamaCpp', service: 'llamacppService' },
}
