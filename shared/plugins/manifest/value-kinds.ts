import Type, { type TProperties, type TSchema } from 'typebox'
import { SLUG_MAX_LENGTH, SLUG_SOURCE } from '../plugin-id.ts'
import { WHEN_MAX_CHARS } from '../plugin-when.ts'
import { packagePathPattern } from './index.ts'

// The kinds of value that the manifest's schema is built from.

/** An object with no other fields. */
export function Fields<Properties extends TProperties>(properties: Properties) {
  return Type.Object(properties, { additionalProperties: false })
}

/** An object whose keys all match the pattern. */
export function Table<Value extends TSchema>(keyPattern: string, value: Value, maxProperties?: number) {
  return Type.Unsafe<Record<string, Type.Static<Value>>>({
    type: 'object',
    patternProperties: { [keyPattern]: value },
    additionalProperties: false,
    ...(maxProperties && { maxProperties }),
  })
}

export function List<Item extends TSchema>(item: Item, maxItems: number, minItems = 1) {
  return Type.Array(item, { minItems, maxItems })
}

export function UniqueList<Item extends TSchema>(item: Item, maxItems?: number, minItems = 1) {
  return Type.Array(item, { minItems, ...(maxItems && { maxItems }), uniqueItems: true })
}

/** TypeBox counts graphemes, and one of those can be any length; JSON Schema counts code points. */
export function Characters(maxLength: number, options: { minLength?: number; pattern?: string } = {}) {
  return Type.Refine(
    Type.String({ ...options, maxLength }),
    (text) => text.length <= maxLength || Array.from(text).length <= maxLength,
    () => `must not have more than ${maxLength} characters`,
  )
}

/** A string that isn't empty. Where the person reads it, "%key%" stands for a text of the locale files. */
export function Text(maxLength = 200) {
  return Characters(maxLength, { minLength: 1 })
}

export function Integer(minimum: number, maximum: number) {
  return Type.Integer({ minimum, maximum })
}

/** A file or folder of the package. */
export function RelativePath(...extensions: string[]) {
  return Characters(500, { minLength: 3, pattern: packagePathPattern(...extensions) })
}

export const Flag = Type.Optional(Type.Boolean())
export const Folder = RelativePath()
export const Icon = RelativePath('svg', 'png', 'webp')
export const Picture = RelativePath('png', 'jpg', 'jpeg', 'webp')
export const SchemaPath = RelativePath('json')

export const Slug = Type.String({ pattern: `^${SLUG_SOURCE}$`, maxLength: SLUG_MAX_LENGTH })
export const CamelId = Type.String({ pattern: '^[a-z][a-zA-Z0-9]*$', maxLength: 64 })
export const SnakeId = Type.String({ pattern: '^[a-z][a-z0-9_]*$', maxLength: 64 })
export const SETTING_NAME = '^[a-z][a-zA-Z0-9]{0,63}$'
export const ProgramName = Type.String({ pattern: '^[a-zA-Z0-9][a-zA-Z0-9._-]*$', maxLength: 100 })

export const HttpsUrl = Characters(500, { pattern: String.raw`^https://\S+$` })
export const HexColor = Type.String({ pattern: '^#[0-9a-fA-F]{6}$' })
export const When = Text(WHEN_MAX_CHARS)
/** 60 when left out. */
export const TimeoutSeconds = Type.Optional(Integer(1, 3600))

const PATH_SEGMENT = String.raw`(?!\.\.?(?:/|$))[A-Za-z0-9._@+-][A-Za-z0-9._@+ -]*`
export const PROJECT_PATH_SOURCE = `${PATH_SEGMENT}(?:/${PATH_SEGMENT})*`
/** A file of a project, from its root. */
export const ProjectPath = Type.String({ pattern: `^${PROJECT_PATH_SOURCE}$`, maxLength: 200 })

/** The settings that a canvas node or an image model shows. */
export const Params = Table(
  SETTING_NAME,
  Fields({
    type: Type.Enum(['text', 'number', 'boolean', 'select']),
    title: Text(),
    description: Type.Optional(Text(500)),
    default: Type.Optional(Type.Union([Characters(4000), Type.Number(), Type.Boolean()])),
    options: Type.Optional(List(Type.Union([Text(), Fields({ value: Text(), title: Text() })]), 50)),
    minimum: Type.Optional(Type.Number()),
    maximum: Type.Optional(Type.Number()),
  }),
)
