-- Lets the tests and the start script prepare accounts on a running server, look at its sessions
-- and play the part of a stranger. Only the local test server loads it; every call needs the token
-- that was made for this run.

local json = require "util.json";
local jid = require "util.jid";
local parse_xml = require "util.xml".parse;
local rostermanager = require "core.rostermanager";
local usermanager = require "core.usermanager";

local token = assert(module:get_option_string("household_control_token"), "no control token");

module:depends("http");

local function put_contact(owner, contact, details)
	local roster = rostermanager.load_roster(owner, module.host);
	roster[contact] = {
		subscription = details.subscription or "both";
		name = details.name;
		groups = {};
	};
	rostermanager.save_roster(owner, module.host, roster, contact);
	rostermanager.roster_push(owner, module.host, contact);
end

local function sessions_of(user)
	local account = prosody.hosts[module.host].sessions[user];
	return account and account.sessions or {};
end

local actions = {};

function actions.ping()
	return true;
end

function actions.addAccount(call)
	if usermanager.user_exists(call.user, module.host) then
		return assert(usermanager.set_password(call.user, call.password, module.host, nil));
	end
	return assert(usermanager.create_user(call.user, call.password, module.host));
end

function actions.addContacts(call)
	for _, contact in ipairs(call.contacts) do
		put_contact(call.user, contact.jid, contact);
	end
	return true;
end

function actions.sessions(call)
	local list = {};
	for resource, session in pairs(sessions_of(call.user)) do
		list[#list + 1] = { resource = resource; hibernating = session.hibernating and true or false };
	end
	return { list = list };
end

function actions.closeSessions(call)
	local open = {};
	for _, session in pairs(sessions_of(call.user)) do
		open[#open + 1] = session;
	end
	for _, session in ipairs(open) do
		session:close({ condition = call.condition or "undefined-condition" });
	end
	return #open;
end

function actions.deliver(call)
	local stanza = assert(parse_xml(call.xml));
	local to_user, to_host = jid.split(stanza.attr.to);
	assert(to_user and to_host == module.host, "only for accounts of this server");
	module:send(stanza);
	return true;
end

module:provides("http", {
	name = "household-control";
	default_path = "/household-control";
	route = {
		POST = function (event)
			local headers, response = event.request.headers, event.response;
			if headers.authorization ~= "Bearer " .. token then
				return 403;
			end
			response.headers.content_type = "application/json";
			local call = json.decode(event.request.body);
			local action = call and actions[call.action];
			if not action then
				return 400;
			end
			local ok, result = pcall(action, call);
			return json.encode(ok and { ok = true; result = result } or { ok = false; error = tostring(result) });
		end;
	};
});
