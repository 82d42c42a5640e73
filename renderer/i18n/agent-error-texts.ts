/*
 * Registers the words for failed agent runs, in English and Chinese, when `agent-error.ts` imports
 * it for its effect alone. That module turns an error code into the path of a title and a message,
 * and uses the `row` and `network` groups to label the diagnostics below them. The keys are
 * therefore built at run time from codes and field names, and a search for a full path such as
 * `agentError.timeout.title` finds no caller. Renaming a key here has to go together with the code
 * or row name that it mirrors.
 */
import { addTexts } from './dictionaries.ts'

// Every error code has both a `title` and a `message`, since `agentErrorText` looks up the two
// together. It turns to `unknown` only for codes outside `AGENT_ERROR_CODES`, so a code added to
// that list needs its entry here as well. Titles carry no full stop, because `inline` puts one
// between the parts: `disk_full` becomes “The disk is full. Free some space and try again.”
// Messages end with their own, which also lets `withKeyPlace` append a sentence.
// `row.notConfigured` is the exception among the row labels: it is shown as the value beside
// `row.error`.
addTexts({
  agentError: {
    inline: ['{{title}}. {{message}}', '{{title}}。{{message}}'],
    withKeyPlace: [
      '{{message}} This agent reads a key from {{place}}, not from your shell’s variables.',
      '{{message}}此 Agent 从 {{place}} 读取密钥，不使用 Shell 中的变量。',
    ],
    model_not_configured: {
      title: ['No model is set up', '尚未设置模型'],
      message: ['Connect a provider or choose a model in Settings.', '请在设置中连接服务商或选择模型。'],
    },
    message_too_long: {
      title: ['Too long for the model', '超出模型的长度限制'],
      message: [
        'The agent goes on without the message that was too long. Send it in parts, or attach it as a file.',
        'Agent 将忽略那条过长的消息并继续。请分段发送，或作为文件附上。',
      ],
    },
    request_too_large: {
      title: ['Too much to send at once', '一次发送的内容过多'],
      message: ['Send a shorter text, or fewer or smaller files.', '请缩短文字，或减少、缩小文件。'],
    },
    context_exceeded: {
      title: ['Too much for this model', '超出模型的上下文长度'],
      message: [
        'Choose a model with a longer context. For one on your computer, raise the context length where it runs.',
        '请选择上下文更长的模型。如果是本地模型，请在运行它的程序中调大上下文长度。',
      ],
    },
    nothing_to_compact: {
      title: ['Nothing to compact', '无需压缩'],
      message: ['There is too little to summarize yet.', '目前可总结的内容还太少。'],
    },
    disk_full: {
      title: ['The disk is full', '磁盘已满'],
      message: ['Free some space and try again.', '请释放一些空间后重试。'],
    },
    authentication_failed: {
      title: ['Sign-in failed', '身份验证失败'],
      message: [
        'The provider refused the key or account. Check it in Settings.',
        '服务商拒绝了密钥或账号。请在设置中检查。',
      ],
    },
    sign_in_expired: {
      title: ['Sign in again', '请重新登录'],
      message: [
        'Your sign-in with this provider has ended or was withdrawn. Sign in again in Settings.',
        '你在此服务商的登录已过期或被撤销。请在设置中重新登录。',
      ],
    },
    access_denied: {
      title: ['Access denied', '访问被拒绝'],
      message: [
        'Your account isn’t allowed to use this model. Choose another one, or check your plan with the provider.',
        '你的账号无权使用此模型。请选择其他模型，或向服务商确认你的套餐。',
      ],
    },
    content_refused: {
      title: ['The content was refused', '内容被拒绝'],
      message: [
        'It goes against the provider’s content rules. Word it differently.',
        '内容不符合服务商的内容规则。请换一种说法。',
      ],
    },
    quota_exceeded: {
      title: ['Quota used up', '额度已用完'],
      message: [
        'Wait until it renews, add credit with the provider, or choose another model.',
        '请等待额度恢复、在服务商处充值，或选择其他模型。',
      ],
    },
    plan_too_small: {
      title: ['Your plan is too small for this model', '你的套餐不足以使用此模型'],
      message: [
        'It allows fewer tokens a minute than one request needs. Choose another model, or a larger plan with the provider.',
        '每分钟允许的 Token 数少于一次请求所需。请选择其他模型，或在服务商处升级套餐。',
      ],
    },
    rate_limited: {
      title: ['Too many requests', '请求过于频繁'],
      message: ['The provider asks for a pause. Try again in a moment.', '服务商要求暂缓请求。请稍后再试。'],
    },
    invalid_request: {
      title: ['The provider refused the request', '服务商拒绝了请求'],
      message: [
        'The model may not support this input or setting. Change it or choose another model.',
        '模型可能不支持此输入或设置。请修改后重试，或选择其他模型。',
      ],
    },
    model_unavailable: {
      title: ['Model not available', '模型不可用'],
      message: [
        'Choose another model, or check its provider in Settings.',
        '请选择其他模型，或在设置中检查其服务商。',
      ],
    },
    page_answered: {
      title: ['A web page answered', '收到的是网页'],
      message: [
        'Check the provider’s Base URL in Settings. If your network asks you to sign in, do that in a browser first.',
        '请在设置中检查服务商的接口地址。如果所在网络需要登录，请先在浏览器中登录。',
      ],
    },
    provider_unavailable: {
      title: ['The provider is not available', '服务商暂不可用'],
      message: ['Its service has a problem. Try again later.', '其服务出现问题。请稍后再试。'],
    },
    generation_failed: {
      title: ['The provider couldn’t make this', '服务商未能完成生成'],
      message: ['Generate it again, or change the prompt or a setting.', '请重新生成，或更改提示词或设置。'],
    },
    proxy_ignored: {
      title: ['The provider can’t be reached', '无法连接服务商'],
      message: [
        'This computer’s environment names a proxy, but Brivalto connects without it. If you need the proxy, choose “Automatic” in Settings → Network.',
        '这台电脑的环境变量设置了代理，但 Brivalto 未使用它。如果需要代理，请在“设置 → 网络”中选择“自动”。',
      ],
    },
    dns_error: {
      title: ['Address not found', '找不到地址'],
      message: [
        'The provider’s address could not be looked up. Check your connection and the Base URL.',
        '无法解析服务商的地址。请检查网络连接和接口地址。',
      ],
    },
    connection_refused: {
      title: ['Connection refused', '连接被拒绝'],
      message: [
        'Nothing answers at the provider’s address. Check the address and the proxy in Settings.',
        '服务商的地址没有响应。请在设置中检查地址和代理。',
      ],
    },
    connection_reset: {
      title: ['Connection lost', '连接中断'],
      message: ['The connection broke off. Try again.', '连接已中断。请重试。'],
    },
    timeout: {
      title: ['No answer in time', '响应超时'],
      message: ['The provider took too long. Try again.', '服务商响应时间过长。请重试。'],
    },
    tls_error: {
      title: ['No secure connection', '无法建立安全连接'],
      message: [
        'The provider’s certificate could not be checked. Check the date of your computer and the proxy in Settings.',
        '无法验证服务商的证书。请检查电脑的日期以及设置中的代理。',
      ],
    },
    stream_error: {
      title: ['The answer broke off', '回答中断'],
      message: ['The provider ended its answer early. Try again.', '服务商提前结束了回答。请重试。'],
    },
    answer_cut: {
      title: ['Long answers are cut off', '较长的回答会被截断'],
      message: [
        'A proxy, a relay or your network ends them after a fixed time. Ask for smaller steps, or connect without it.',
        '代理、中转服务或你的网络会在固定时间后中断连接。请把任务拆成更小的步骤，或绕过它直接连接。',
      ],
    },
    no_answer: {
      title: ['The model said nothing', '模型没有回答'],
      message: ['Tell it to go on, or choose another model.', '请让它继续，或选择其他模型。'],
    },
    network_error: {
      title: ['Network problem', '网络问题'],
      message: [
        'The provider can’t be reached. Check your connection and the proxy in Settings.',
        '无法连接服务商。请检查网络连接以及设置中的代理。',
      ],
    },
    runtime_incompatible: {
      title: ['This version is not supported', '不支持此版本'],
      message: [
        'Update the coding agent on this computer and try again.',
        '请更新这台电脑上的编程 Agent 后再试。',
      ],
    },
    runtime_probe_failed: {
      title: ['The coding agent did not start', '编程 Agent 未能启动'],
      message: ['Check its installation in Settings.', '请在设置中检查其安装情况。'],
    },
    unknown: {
      title: ['The run failed', '运行失败'],
      message: ['Try again. The details below say more.', '请重试。更多信息见下方详情。'],
    },
    row: {
      cause: ['Cause', '原因'],
      endpoint: ['Endpoint', '接口地址'],
      error: ['Error', '错误'],
      errorCode: ['Error code', '错误代码'],
      httpStatus: ['HTTP status', 'HTTP 状态'],
      localCli: ['Local coding agent', '本地编程 Agent'],
      model: ['Model', '模型'],
      network: ['Network', '网络'],
      notConfigured: ['No model is configured', '未配置模型'],
      provider: ['Provider', '服务商'],
      providerResponse: ['Provider response', '服务商响应'],
      providerStatus: ['Provider status', '服务商状态'],
      requestId: ['Request ID', '请求 ID'],
      retryAttempts: ['Retries', '重试次数'],
      transport: ['Transport', '传输方式'],
    },
    network: {
      direct: ['Direct connection', '直接连接'],
      environment: ['Proxy from the environment', '环境变量中的代理'],
      manual: ['Proxy from Settings', '设置中的代理'],
      system: ['System proxy', '系统代理'],
    },
  },
})
