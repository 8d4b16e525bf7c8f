import { assistantPictures } from '../testing/pictures/assistant-pictures'
import { checkPictures } from '../testing/pictures/check-pictures'

checkPictures(...assistantPictures)
