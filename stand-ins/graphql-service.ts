import {
  type DocumentNode,
  execute,
  type ExecutionResult,
  type FieldNode,
  type GraphQLError,
  GraphQLList,
  GraphQLNonNull,
  GraphQLObjectType,
  type GraphQLOutputType,
  type GraphQLResolveInfo,
  type GraphQLSchema,
  Kind,
  parse,
  type SelectionNode,
  validate,
  visit,
} from 'graphql'

interface Question {
  query: string
  variables?: Readonly<Record<string, unknown>> | null
  operationName?: string
}

type Operation = (given: any, context: any) => unknown

interface ReadQuery {
  /** Without the fields of what its operations return. */
  document: DocumentNode
  /** Those fields, by the name of their operation in the answer. */
  fields: ReadonlyMap<string, FieldNode>
  mistakes: readonly GraphQLError[]
}

const MOST = 100

/**
 * Answers the queries of a service by its schema. The library only carries out the operations. What they return is plain
 * data, of which the wanted fields are picked here: the library prepares each field of each row anew, and that would be
 * most of what a busy shop's stand-ins do.
 */
export function graphqlService(schema: GraphQLSchema) {
  const known = new Map<string, ReadQuery>()
  /** Queries without a mistake, whatever numbers and texts they have. */
  const sound = new Set<string>()

  /** Each is read once, because that takes longer than answering it. */
  function read(query: string): ReadQuery {
    const before = known.get(query)
    if (before) return before
    const whole = parse(query)
    const fields = new Map<string, FieldNode>()
    const document = visit(withoutFragments(whole), {
      Field(field) {
        fields.set((field.alias ?? field.name).value, field)
        return { ...field, selectionSet: undefined }
      },
    })
    const shape = query.replaceAll(/"[^"]*"|\d+/g, (value) => (value.startsWith('"') ? '""' : '0'))
    const mistakes = sound.has(shape) ? [] : validate(schema, whole)
    if (mistakes.length === 0) sound.add(shape)
    // What the application makes of the refusal doesn't tell the developer why.
    for (const { message } of mistakes) console.warn(`A stand-in refuses a query: ${message}`)
    const found = { document, fields, mistakes }
    // Some have their numbers in the text, so there is no end of them.
    if (known.size >= MOST) known.clear()
    known.set(query, found)
    return found
  }

  return {
    mistakesOf: (query: string) => read(query).mistakes,

    async answer(
      { query, variables: variableValues, operationName }: Question,
      operations: Readonly<Record<string, Operation>>,
      contextValue?: unknown,
    ): Promise<ExecutionResult> {
      const { document, fields } = read(query)
      const rows = new Map<string, () => unknown>()
      const keeping =
        (operation: Operation) =>
        async (given: unknown, context: unknown, { path, returnType }: GraphQLResolveInfo) => {
          const value = await operation(given, context)
          const name = String(path.key)
          rows.set(name, () => picked(returnType, value, fields.get(name)))
          return value
        }
      const rootValue = Object.fromEntries(
        Object.entries(operations).map(([name, operation]) => [name, keeping(operation)]),
      )
      const result = await execute({
        schema,
        document,
        rootValue,
        contextValue,
        variableValues,
        operationName,
      })
      for (const [name, pick] of rows) if (result.data?.[name]) result.data[name] = pick()
      return result
    },
  }
}

/** Writes out the fields for which fragments stand. */
function withoutFragments({ definitions, ...document }: DocumentNode): DocumentNode {
  const fragments = new Map(
    definitions.flatMap((one) =>
      one.kind === Kind.FRAGMENT_DEFINITION ? [[one.name.value, one.selectionSet.selections]] : [],
    ),
  )
  const writtenOut = (selections: readonly SelectionNode[]): SelectionNode[] =>
    selections.flatMap((one) =>
      one.kind === Kind.FRAGMENT_SPREAD ? writtenOut(fragments.get(one.name.value) ?? []) : one,
    )
  const operations = definitions.filter(({ kind }) => kind === Kind.OPERATION_DEFINITION)
  return visit(
    { ...document, definitions: operations },
    { SelectionSet: (set) => ({ ...set, selections: writtenOut(set.selections) }) },
  )
}

/** As much of a value as the query wants. */
function picked(type: GraphQLOutputType, value: any, field?: FieldNode): unknown {
  if (type instanceof GraphQLNonNull) {
    const present = picked(type.ofType, value, field)
    if (present === null) throw new Error(`The service has nothing for ${field?.name.value}`)
    return present
  }
  if (value === null || value === undefined) return null
  if (type instanceof GraphQLList) return Array.from(value, (one) => picked(type.ofType, one, field))
  if ('serialize' in type) return type.serialize(value)
  if (!(type instanceof GraphQLObjectType)) throw new Error(`Nobody has taught the service ${type.name}`)
  const row: Record<string, unknown> = {}
  const fields = type.getFields()
  for (const wanted of field?.selectionSet?.selections ?? []) {
    if (wanted.kind !== Kind.FIELD) throw new Error(`Nobody has taught the service ${wanted.kind}`)
    const { name, alias = name } = wanted
    const known = fields[name.value]
    if (known === undefined) throw new Error(`Nobody has taught the service ${name.value}`)
    row[alias.value] = picked(known.type, value[name.value], wanted)
  }
  return row
}
