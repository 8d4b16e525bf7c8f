import { checkScenes } from '../testing/check-scenes'
import { actionScenes } from '../testing/action-scenes'
import { inquiryScenes } from '../testing/inquiry-scenes'
import { orderScenes } from '../testing/order-scenes'

checkScenes(...actionScenes, ...inquiryScenes, ...orderScenes)
