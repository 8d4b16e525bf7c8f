import { checkPictures } from '../testing/pictures/check-pictures'
import { attentionPictures } from '../testing/pictures/attention-pictures'
import { framePictures } from '../testing/pictures/frame-pictures'
import { supportPictures } from '../testing/pictures/support-pictures'

checkPictures(...attentionPictures, ...framePictures, ...supportPictures)
