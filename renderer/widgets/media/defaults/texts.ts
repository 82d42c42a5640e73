/*
 * Registers the English and Chinese wording of the media model settings when imported, which is
 * why the components import it for its effect alone.
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

// Each pair holds English first, and both must keep the same placeholders, which callers fill by
// name, such as `usage` or `label`.
addTexts({
  mediaDefaults: {
    automatic: ['Automatic · {{label}}', '自动 · {{label}}'],
    connect: ['Connect', '连接'],
    connectFor: ['Connect a provider for {{usage}}', '连接用于{{usage}}的服务商'],
    globalDefaults: ['Default media models', '默认媒体模型'],
    globalModel: ['Default model for {{usage}}', '{{usage}}的默认模型'],
    loading: ['Loading…', '正在加载…'],
    modelUnavailable: ['{{id}} (unavailable)', '{{id}}（不可用）'],
    noModel: ['No model', '没有模型'],
    off: ['Off', '关闭'],
    offHint: ['The agent doesn’t generate what is off.', 'Agent 不会生成已关闭的类型。'],
    projectModel: ['Model for {{usage}} in this project', '此项目中{{usage}}的模型'],
    saving: ['Saving…', '正在保存…'],
    title: ['Media models', '媒体模型'],
    unavailable: ['Unavailable', '不可用'],
    useGlobal: ['Default · {{label}}', '默认 · {{label}}'],
  },
})
