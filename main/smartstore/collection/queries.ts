import type { GraphqlQuery } from '../../../in-page/order-query'

/** Exactly as the center's own order pages send them, because it may refuse other queries. */

interface ListQuery {
  operationName: string
  alias: string
  elementType: string
  elementFragment: string
  variables: Record<string, string>
  fields: string
}

function listQuery({
  operationName,
  alias,
  elementType,
  elementFragment,
  variables,
  fields,
}: ListQuery): GraphqlQuery {
  const types = Object.entries(variables).map(([name, type]) => `$${name}: ${type}`)
  const values = Object.keys(variables).map((name) => `${name}: $${name}`)
  return {
    operationName,
    query: `query ${operationName}(${types.join(', ')}) {
  ${alias}: ${operationName}(${values.join(', ')}) {
    elements { ...${elementFragment} }
    pagination { ...paginationField }
  }
}
fragment ${elementFragment} on ${elementType} { ${fields.trim().split(/\s+/).join(' ')} }
fragment paginationField on Pagination { size totalElements page totalPages }`,
  }
}

export const ordersQuery = listQuery({
  operationName: 'orderStatus_ForOrderStatus',
  alias: 'orderStatusList',
  elementType: 'OrderStatusSeller',
  elementFragment: 'orderStatusElementsField',
  variables: {
    dateRange_from: 'String',
    dateRange_to: 'String',
    detailSearch_keyword: 'String',
    detailSearch_type: 'DetailSearchType',
    merchantNo: 'String!',
    paging_page: 'Int',
    paging_size: 'Int',
    serviceType: 'String!',
    rangeType: 'RangeType',
    sellerOrderSearchTypes: '[SellerOrderSearchType!]!',
    sort_direction: 'SortDirectionType',
    sort_type: 'SortType',
  },
  fields: `
    orderDateTime orderMemberName orderNo productNo productUrl productOrderNo productOptionContents
    standardGroupProductOptions receiverName productOrderStatus orderMemberId claimStatus orderQuantity
    productName subscriptionPeriodCount subscriptionRound fulfillmentCompanyName deliveryAttributeText
    claimNo quantityClaimYn`,
})

export const deliveriesQuery = listQuery({
  operationName: 'smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery',
  alias: 'deliveryList',
  elementType: 'SaleDeliverySeller',
  elementFragment: 'deliveryElementField',
  variables: {
    dateRange_from: 'String',
    dateRange_to: 'String',
    delayDispatchGuideTreatStateType: 'DelayDispatchGuideTreatStateType',
    deliveryDirectionClass: 'DeliveryDirectionClassType',
    deliveryMethodType: 'DeliveryMethodType',
    deliveryNo: 'String',
    detailSearch_keyword: 'String',
    detailSearch_type: 'DetailSearchType',
    detailedOrderStatus: 'DetailedSearchOrderStatusType',
    deviceClassType: 'DeviceClassType',
    merchantNo: 'String!',
    orderStatus: 'SearchOrderStatusType',
    paging_page: 'Int',
    paging_size: 'Int',
    rangeType: 'RangeType',
    serviceType: 'String!',
    sort_direction: 'SortDirectionType',
    sort_type: 'SortType',
  },
  fields: `
    returnCareTarget branchId merchantChannelNo deliveryFeeClass deliveryInvoiceNo orderQuantity productName
    payDateTime deliveryDateTime deliveryFeeRatingClass productOrderMemo orderMemberId
    remoteAreaCostChargeAmt payLocationType totalDiscountAmt orderNo payMeansClass productClass
    oneYearOrderAmt saleChannelType oneYearOrderCount deliveryCompanyName sellerProductManagementCode grade
    orderMemberTelNo deliveryFeeAmt claimNo deliveryMethod deliveryMethodPay biztalkAccountId giftName
    receiverTelNo2 productPayAmt receiverTelNo1 sixMonthOrderAmt orderStatus productUnitPrice
    waybillPrintDateTime threeMonthOrderCount orderMemberName productOrderNo deliveryCompanyCode
    productOptionContents standardGroupProductOptions dispatchDueDateTime knowledgeShoppingCommissionAmt
    productOptionAmt productNo individualCustomUniqueCode orderDateTime placingOrderDateTime inflowPath
    receiverName settlementExpectAmt deliveryNo threeMonthOrderAmt sellerDiscountAmt deliveryFeeDiscountAmt
    dispatchDateTime sixMonthOrderCount receiverZipCode payCommissionAmt takingGoodsPlaceAddress
    syncDateTime productOrderStatus sellerInternalCode2 sellerOptionManagementCode sellerInternalCode1
    deliveryBundleGroupSeq productUrl subscriptionRound subscriptionPeriodCount fulfillmentCompanyName
    receiverIntegratedAddress receiverDisplayBaseAddress receiverDisplayDetailAddress deliveryAttributeText
    hopeDelivery initTotalDiscountAmt initProductPayAmt quantityClaimYn quantityClaimNo
    subscriptionHopeDelivery deliveryTagType entryMethodType entryMethodContent pickupLocationType
    pickupLocationContent deliveryCompanyNameAtOrder membershipsArrivalGuaranteeClaimSupportTarget`,
})
