import { checkScenes } from '../testing/scenes/check-scenes'
import { productScenes } from '../testing/scenes/product-scenes'
import { storeScenes } from '../testing/scenes/store-scenes'

checkScenes(...productScenes, ...storeScenes)
