import { checkScenes } from '../testing/check-scenes'
import { attentionScenes } from '../testing/attention-scenes'
import { frameScenes } from '../testing/frame-scenes'
import { supportScenes } from '../testing/support-scenes'

checkScenes(...attentionScenes, ...frameScenes, ...supportScenes)
