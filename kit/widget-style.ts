/**
 * How fields, labels and buttons look in a small page that an author wrote, as long as the author says nothing else:
 * none of these rules outweighs even the plainest one of the page's own. Its frame knows no custom properties of ours.
 * Authors often name only the colour of the text, or only that of the ground, so what they leave out follows the text
 * around it. Lists do too, since browsers draw that of a field which isn't opaque on white.
 */
export const widgetStyle = `:root{color-scheme:dark}
*{box-sizing:border-box}
:where(body){margin:0;padding:2px 2px 14px;background:#1c2226;color:#ece5d6;
 font:15px/1.7 "Noto Sans SC","Noto Sans CJK SC","PingFang SC","Microsoft YaHei",system-ui,sans-serif;overflow-wrap:anywhere}
:where(h1,h2,h3,h4,legend){margin:0 0 .6em;font-family:"Noto Serif SC","Noto Serif CJK SC","Songti SC",SimSun,serif;
 font-weight:600;line-height:1.4}
:where(h1){font-size:22px}
:where(h2,h3,legend){font-size:18px}
:where(p){margin:0 0 .8em}
:where(a){color:#97c5c7}
:where(fieldset){margin:0 0 20px;padding:0;border:0}
:where(label){display:inline-block;margin-bottom:12px;color:rgb(from currentColor r g b/.8);font-size:13px}
:where(label:has(>:is(input:not([type=checkbox],[type=radio]),select,textarea))){display:grid;gap:4px}
:where(button,input,select,textarea){max-width:100%;font:inherit;font-size:14px;color:rgb(from currentColor r g b/1)}
:where(input:not([type=checkbox],[type=radio],[type=range],[type=color],[type=file],[type=image]),select,textarea){
 min-height:36px;padding:5px 12px;border:1px solid transparent;border-bottom-color:rgb(from currentColor r g b/.42);
 border-radius:3px 3px 0 0;background:oklch(from currentColor clamp(.18,(.6 - l)*1000,1) 0 0/1)}
:where(option,optgroup){background:oklch(from currentColor clamp(.18,(.6 - l)*1000,1) 0 0/1)}
:where(textarea){min-height:72px;line-height:1.7;resize:vertical}
:where(input,select,textarea):focus{outline:0;border-color:#97c5c7}
:where([type=checkbox],[type=radio],[type=range]){accent-color:#97c5c7;vertical-align:-2px}
:where(button,[type=button],[type=submit],[type=reset]){min-height:36px;padding:5px 16px;
 border:1px solid rgb(from currentColor r g b/.42);border-radius:3px;background:none;cursor:pointer}
:where(button,[type=button],[type=submit],[type=reset]):where(:hover){background:#ece5d614}
:where(:focus-visible){outline:2px solid #97c5c7;outline-offset:2px}
::placeholder{color:#98958b}
::-webkit-scrollbar{width:10px;height:10px}
::-webkit-scrollbar-thumb{border:3px solid transparent;border-radius:5px;background:#ece5d630 padding-box}`;
