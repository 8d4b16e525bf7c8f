import { checkPictures } from '../testing/pictures/check-pictures'
import { productPictures } from '../testing/pictures/product-pictures'
import { storePictures } from '../testing/pictures/store-pictures'

checkPictures(...productPictures, ...storePictures)
