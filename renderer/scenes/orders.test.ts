import { checkScenes } from '../testing/scenes/check-scenes'
import { actionScenes } from '../testing/scenes/action-scenes'
import { inquiryScenes } from '../testing/scenes/inquiry-scenes'
import { orderScenes } from '../testing/scenes/order-scenes'

checkScenes(...actionScenes, ...inquiryScenes, ...orderScenes)
