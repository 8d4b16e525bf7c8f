export { MEDICAL_RESTRICTION_RULE } from './prompts-shared'
export * from './prompts-tags'
export * from './prompts-words'
