/*
 * Tries the media checks on short handwritten byte strings instead of real files. The first table
 * asks isMediaOfType about one type at a time, with near misses beside the matches. The second
 * gives readMediaFile the same PNG data under changing names and compares the whole answer.
 */
import { expect, test } from 'vitest'
import { isMediaOfType, readMediaFile } from './media-file-check.ts'

/**
 * Latin-1 makes one byte of each character, so '\xFF' is the single byte 0xFF, where UTF-8 would
 * write two.
 */
const bytes = (text: string) => Buffer.from(text, 'latin1')
const PNG = bytes('\x89PNG\r\n\x1A\n')

// The ftyp box's own size bounds the brand search: with size 0x10 the "avif" at byte 16 lies past
// the box and is ignored, with 0x14 it counts.
test.each([
  ['image/svg+xml', '\xEF\xBB\xBF<?xml version="1.0"?>\n<!-- a -->\n<!DOCTYPE svg PUBLIC "x"><SVG/>', true],
  ['image/svg+xml', '<svg>\xFF</svg>', false],
  ['image/svg+xml', '<!-- a --><html><!-- b --><svg>', false],
  ['image/gif', 'GIF89a', true],
  ['audio/mpeg', '\xFF\xFB\x90', true],
  ['audio/mpeg', '\xFF\xD8\xFF', false],
  ['audio/wav', 'RIFF0000WAVE', true],
  ['audio/wav', 'RIFF0000WEBP', false],
  ['audio/ogg', 'OggS', true],
  ['model/gltf-binary', 'glTF\x02\0\0\0....', true],
  ['model/gltf-binary', 'glTF\x01\0\0\0....', false],
  ['video/quicktime', '\0\0\0\x10ftypisom....avif', true],
  ['video/mp4', '\0\0\0\x14ftypmif1....avif', false],
  ['image/avif', '\0\0\0\x10ftypavis....', true],
])('%s: %j is %s', (type, data, isOfType) => {
  expect(isMediaOfType(bytes(data), type)).toBe(isOfType)
})

test.each([
  [' art/hero.PNG ', 'image/png', { ok: true, name: 'hero.PNG', contentType: 'image/png' }],
  ['.png', 'image/png', { ok: false, error: 'File name does not match its media type' }],
  ['hero.one.jpg', 'image/jpeg', { ok: true, name: 'hero.one.png', contentType: 'image/png' }],
  ['hero.mp3', 'audio/mpeg', { ok: false, error: 'File data does not match its media type' }],
  ['hero.mp3', undefined, { ok: false, error: "The file's data isn't the audio/mpeg its name says" }],
  ['hero', undefined, { ok: false, error: expect.stringMatching(/^Add images, audio/) }],
])('a PNG named %j, expected as %s', (name, type, result) => {
  expect(readMediaFile(name, PNG, type)).toEqual(result)
})
