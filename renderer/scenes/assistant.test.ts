import { assistantScenes } from '../testing/assistant-scenes'
import { checkScenes } from '../testing/check-scenes'

checkScenes(...assistantScenes)
