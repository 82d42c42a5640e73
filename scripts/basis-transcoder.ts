import type { Plugin } from 'vite'

/**
 * Where the transcoder compiles a function for each method of its WebAssembly module, and for each call from there, with
 * what does the same without compiling. The names are those of the code around it.
 */
const REPLACED = {
  'newFunc(Function,args)(...closureArgs)': `function(...given){
    if(given.length!==argCount-2)throwBindingError('function '+humanName+' called with '+given.length+' arguments, expected '+(argCount-2));
    var destructors=needsDestructorStack?[]:null;
    var wired=given.map((value,at)=>argTypes[at+2].toWireType(destructors,value));
    if(isClassMethodFunc)wired.unshift(argTypes[1].toWireType(destructors,this));
    var result=cppInvokerFunc(cppTargetFunc,...wired);
    if(needsDestructorStack)runDestructors(destructors);
    else argTypes.slice(isClassMethodFunc?1:2).forEach((type,at)=>type.destructorFunction?.(wired[at]));
    return returns?argTypes[0].fromWireType(result):undefined}`,
  'newFunc(Function,params)(...args)': `function(obj,func,destructorsRef,packed){
    var values=types.map((type)=>{
      var value=type.readValueFromPointer(packed);
      packed+=type.argPackAdvance;
      return value});
    if(kind===0)values.unshift(obj);
    var result=kind===1?new func(...values):func.call(...values);
    return retType.isVoid?undefined:emval_returnValue(retType,destructorsRef,result)}`,
}

/** The page's content security policy forbids compiling code, so models with KTX2 textures would never show. */
export function basisTranscoder(): Plugin {
  return {
    name: 'basis-transcoder',
    generateBundle(_options, bundle) {
      const asset = Object.values(bundle).find(({ fileName }) => fileName.endsWith('/basis_transcoder.js'))
      if (asset?.type === 'asset') asset.source = withoutCompiling(Buffer.from(asset.source).toString())
    },
  }
}

export function withoutCompiling(transcoder: string): string {
  let code = transcoder
  for (const [compiled, called] of Object.entries(REPLACED)) code = code.replace(compiled, () => called)
  if (code.includes('(Function,')) throw new Error('The Basis transcoder of three compiles code elsewhere.')
  return code
}
