import { buildSchema } from 'graphql'

/**
 * The part of the supplier's interface that we use. A request with a wrong field or variable type fails as it does
 * there. `Any` stands for fields that come as numbers, texts or nothing.
 */
export const schema = buildSchema(`
  scalar Time
  scalar Any
  enum ImageSize { small medium large }

  type Query {
    allOrders(dateFrom: Time, dateTo: Time, first: Int, after: String): OrderPage
    order(key: ID!): Order
    item(key: ID!): Item
    itemsByKeys(keys: [ID!]!): [Item]
  }
  type Mutation {
    simulateCreateOrder(input: OrderInput!): [Simulation]
    createOrder(input: OrderInput!): [Order]
    updateOrderNotes(key: ID!, input: OrderUpdateNotesInput!): Order
    cancelOrder(key: ID!): Order
    requestOrderCancellation(key: ID!, input: CancelReasonInput!): Order
  }

  type OrderPage { pageInfo: PageInfo edges: [OrderEdge] }
  type PageInfo { hasNextPage: Boolean endCursor: String }
  type OrderEdge { node: Order }
  type Order {
    key: Any id: Any status: String createdAt: Time updatedAt: Time
    note: String ordererNote: String sellerNote: String isBeingMediated: Boolean
    products: [OrderProduct] shippingInfo: Shipping adjustments: [Adjustment] transactions: [Transaction]
  }
  type OrderProduct {
    quantity: Int price: Float shippingType: String itemKey: ID productName: String itemOptionInfo: OptionInfo
    trackingNumber: String shippingCompanyCode: String shippingCompanyName: String shippedDate: Time
    additionalAttributes: [Pair] taxFree: Boolean
  }
  type OptionInfo { optionAttributes: [Attribute] price: Float }
  type Attribute { name: Any value: Any }
  type Pair { key: String value: String }
  type Shipping { sender: Party recipient: Party shippingFee: Float }
  type Party { name: String phoneNumber: String email: String destinationAddress: Address }
  type Address { addr1: String addr2: String postalCode: String }
  type Adjustment { reason: String price: Float taxFree: Boolean }
  type Transaction {
    key: ID id: ID kind: String status: String amount: Money
    createdAt: Time updatedAt: Time closedAt: Time note: String
  }
  type Money { currency: String value: Float }

  type Simulation { itemAmounts: [ItemAmount] shippingAmount: Float extraShippingFeeExists: Boolean }
  type ItemAmount { amount: Float itemKey: ID }

  type Item {
    key: ID id: ID createdAt: Time updatedAt: Time name: String model: String production: String origin: String
    price: Float pricePolicy: Any fixedPrice: Any searchKeywords: [String] category: Category content: String
    shippingFee: Float shippingType: String images(size: ImageSize): [String] status: String
    options: [ItemOption] taxFree: Boolean adultOnly: Boolean returnable: Boolean noReturnReason: String
    guaranteedShippingPeriod: Any openmarketSellable: Boolean boxQuantity: Int attributes: Any closingTime: Any
    metadata: Any
  }
  type Category { key: ID name: String }
  type ItemOption { key: Any price: Float quantity: Any optionAttributes: [Attribute] }

  input OrderInput {
    recipient: RecipientInput! sender: SenderInput! products: [ProductInput!]!
    note: String sellerNote: String ordererNote: String
  }
  input RecipientInput { name: String! phoneNumber: String! destinationAddress: AddressInput! }
  input AddressInput { addr1: String! addr2: String! postalCode: String! }
  input SenderInput { name: String! phoneNumber: String! }
  input ProductInput { itemKey: ID! quantity: Int! optionAttributes: [String!]! }
  input OrderUpdateNotesInput { note: String }
  input CancelReasonInput { cancelReason: String! }
`)
