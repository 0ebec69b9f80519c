import type { ModelEngine } from '#shared/engines/modelDownload.ts'

/** How the local engines are named and drawn, wherever one is mentioned. `service` and `about` are message keys. */
export const engineLooks: Record<ModelEngine, { label: string, icon: string, service: string, about: string }> = {
  localai: { label: 'Ollama', icon: 'IconOllama', service: 'localAIService', about: 'localAI.about' },
  mlx: { label: 'MLX', icon: 'IconMLX', service: 'mlxService', about: 'mlx.about' },
  llamacpp: { label: 'LLaMA.cpp', icon: 'IconLlamaCpp', service: 'llamacppService', about: 'llamaCpp.about' },
}
