import { checkPictures } from '../testing/pictures/check-pictures'
import { actionPictures } from '../testing/pictures/action-pictures'
import { inquiryPictures } from '../testing/pictures/inquiry-pictures'
import { orderPictures } from '../testing/pictures/order-pictures'

checkPictures(...actionPictures, ...inquiryPictures, ...orderPictures)
