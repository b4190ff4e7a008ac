// Whose logo does a model on this computer get? Only its name says who made it.

const FAMILIES: readonly (readonly [RegExp, string])[] = [
  [/llama/i, 'meta-llama'],
  [/qwen|qwq/i, 'qwen'],
  [/mistral|mixtral|codestral|ministral/i, 'mistralai'],
  [/gemma|gemini/i, 'google'],
  [/deepseek/i, 'deepseek'],
  [/phi-?\d/i, 'microsoft'],
  [/gpt-oss/i, 'openai'],
  [/granite/i, 'ibm-granite'],
  [/command-?r|aya/i, 'cohere'],
  [/glm/i, 'z-ai'],
  [/kimi/i, 'moonshotai'],
]

/** Such as "qwen" for "qwq:32b"; "ollama" when the name says nothing. */
export function localFamily(modelName: string): string {
  return FAMILIES.find(([pattern]) => pattern.test(modelName))?.[1] ?? 'ollama'
}
