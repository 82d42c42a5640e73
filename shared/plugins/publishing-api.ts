import Type from 'typebox'

/** `folder` is absolute, and gets a new folder with the plugin's name. */
export const PluginExportBody = Type.Object(
  {
    publisher: Type.String({ minLength: 1, maxLength: 100 }),
    folder: Type.String({ minLength: 1, maxLength: 4096 }),
  },
  { additionalProperties: false },
)
export type PluginExportBody = Type.Static<typeof PluginExportBody>

export interface GitHubAccountView {
  /** Present while the person is signed in. */
  login?: string
  /** Present while GitHub waits for the person to enter the code. */
  signIn?: { userCode: string; verificationUri: string; expiresAt: string }
  /** Why the last sign-in failed. */
  error?: string
}

export interface GitHubPublishResult {
  id: string
  version: string
  /** The web addresses of the repository and of the release. */
  repository: string
  release: string
}

/** Only for plugins that the person made in the Plugin Builder. The newest installed version is taken. */
export interface PluginPublishingApi {
  'POST /plugin-store/:publisher/:name/export': { body: PluginExportBody; answer: { folder: string } }
  'POST /plugin-store/:publisher/:name/publish-github': { answer: GitHubPublishResult }

  'GET /github/account': { answer: GitHubAccountView }
  /** The answer has a code for the person to enter on GitHub. Read the account until `signIn` is gone. */
  'POST /github/account/sign-in': { answer: GitHubAccountView }
  'DELETE /github/account': object
}
