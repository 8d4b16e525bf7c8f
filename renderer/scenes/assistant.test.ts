import { assistantScenes } from '../testing/scenes/assistant-scenes'
import { checkScenes } from '../testing/scenes/check-scenes'

checkScenes(...assistantScenes)
