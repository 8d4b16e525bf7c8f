import { checkScenes } from '../testing/check-scenes'
import { productScenes } from '../testing/product-scenes'
import { storeScenes } from '../testing/store-scenes'

checkScenes(...productScenes, ...storeScenes)
