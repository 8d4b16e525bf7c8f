import { checkScenes } from '../testing/scenes/check-scenes'
import { attentionScenes } from '../testing/scenes/attention-scenes'
import { frameScenes } from '../testing/scenes/frame-scenes'
import { supportScenes } from '../testing/scenes/support-scenes'

checkScenes(...attentionScenes, ...frameScenes, ...supportScenes)
